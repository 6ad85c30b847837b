import { act } from 'react'
import { expect, test } from 'vitest'
import { mount } from '@/look/testing/mount'
import { PartnerHub } from '@/passport/partner/PartnerHub'
import { validatePartnerSnapshot } from '@/passport/partner/partnerSnapshot'
import { answer } from '@/passport/testing/partnerAnswer'

test('a snapshot at hand shows for its own period alone', () => {
  const close = mount(<PartnerHub snapshot={validatePartnerSnapshot(answer, 7)!} />)
  const text = () => document.body.textContent.replaceAll('\u00A0', ' ')
  expect(text()).toContain('За 7 дней · с возвратами')
  expect(text()).toContain('450 ★')
  const periods = [...document.querySelectorAll<HTMLElement>('label')]
  act(() => periods.find((label) => label.textContent === '90 дней')!.click())
  expect(text()).toContain('Для этого периода снимок не загружен.')
  expect(text()).not.toContain('450 ★')
  close()
})
