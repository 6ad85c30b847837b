import type { ReactNode } from 'react'

const WEB_ADDRESS = /(https?:\/\/[^\s<>"']*[^\s<>"'.,);])/i

/** Before the host, a user's name passes for one: it leads elsewhere than it seems to. */
const namesUser = (address: string): boolean => {
  const { username, password } = new URL(address)
  return username + password !== ''
}

/** A text with its web addresses as links. What ends the sentence isn't part of the address. `show` draws the words. */
export function linkifyText(text: string, show = (words: string): ReactNode => words): ReactNode {
  const parts = text.split(WEB_ADDRESS) // addresses at the odd places
  if (parts.length < 2) return show(text)
  return parts.map((part, index) =>
    index % 2 === 0 || !URL.canParse(part) || namesUser(part) ? (
      show(part)
    ) : (
      <a key={index} href={part} target="_blank" rel="noopener noreferrer">
        {show(part)}
      </a>
    ),
  )
}
