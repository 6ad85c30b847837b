import type { ReactNode } from 'react'

const WEB_ADDRESS = /(https?:\/\/[^\s<>"']+)/i
const TRAILING = /[.,);]+$/

/** A text with its web addresses as links. What ends the sentence isn't part of the address. */
export function linkifyText(text: string): ReactNode {
  const parts = text.split(WEB_ADDRESS) // addresses at the odd places
  if (parts.length < 2) return text
  return parts.map((part, index) => {
    if (index % 2 === 0) return part
    const address = part.replace(TRAILING, '')
    return [
      <a key={index} href={address} target="_blank" rel="noopener noreferrer">
        {address}
      </a>,
      part.slice(address.length),
    ]
  })
}
