import { type Container, parse, type Rule } from 'postcss'
import { expect, it } from 'vitest'
import lintRules from '../../../.oxlintrc.json?raw'

const ranks: string[] = JSON.parse(lintRules).rules['layers/order'][1].layers

/** Where an element stands and how much room it takes: all that a folder may say about somebody else's. */
const PLACING =
  /^(margin|flex|grid-|(align|justify|place)-self|order|((min|max)-)?(width|height)|position|inset|top|left|right|bottom|z-index|display|visibility|overflow)/

/** Looks that are needed in one place only. A form of a control that a second screen wants belongs to the control. */
const ONCE = [
  '/src/cabinui/screen/cabin.css: .cabin-bar .call-button::before',
  '/src/chat/composer/composer.css: .composer > .ui-progress',
  '/src/chat/composer/composer.css: .attachment > .ui-icon-button',
  '/src/chat/composer/composer.css: :root:not([data-mobile]) .recording > .ui-icon-button:has(> span)',
  '/src/chat/list/list.css: .chat-list-tools .ui-field-box > input',
  '/src/chat/list/list.css: .folder-tabs > .ui-chip:focus-visible',
  '/src/chat/list/list.css: .chat-row.skeleton .avatar',
  '/src/chat/list/search.css: .message-hit > .ic',
  "/src/chat/open/open.css: [data-panes='one'] .open-chat-header > .ui-button",
  '/src/chat/widgets/widgets.css: .send-status-line .ui-icon-button > small',
  '/src/crypto/screens/screens.css: .trust-pane > .ui-card',
  '/src/crypto/screens/screens.css: .trust-pane > .ui-card:not(.trust-always) > p',
  '/src/media/players/players.css: .media-gate .ui-button-plain',
  '/src/media/players/videoNote.css: .note-circle > .ic',
  '/src/media/stickers/stickers.css: .ui-popover:has(> .sticker-picker)',
  '/src/media/transfer/transfer.css: .p2p-done > header > .ic',
  '/src/media/transfer/transfer.css: .p2p-error > header > .ic',
  '/src/shell/main/layout.css: .app-shell:is(.tremzor-hide-chats, .tremzor-list-auto) > .chat-list',
  "/src/shell/main/layout.css: [data-panes='one'] .app-shell > .chat-list",
  '/src/shell/navigation/navigation.css: .nav-chats > .ui-badge',
  '/src/shell/services/services.css: .services-list .ui-row-detail',
  '/src/shell/services/services.css: .services-list .ui-row-main::after',
]

const sheets = import.meta.glob<string>('/src/**/*.css', { query: '?raw', import: 'default', eager: true })
const folderOf = (file: string) => file.split('/')[2]!
const classesIn = (selector: string) => [...selector.matchAll(/\.([a-z][\w-]*)/gi)].map((found) => found[1]!)

function rulesIn(file: string): Rule[] {
  const found: Rule[] = []
  parse(sheets[file]!).walkRules((rule) => {
    const around = rule.parent as Container & { name?: string }
    if (!around.name?.endsWith('keyframes')) found.push(rule)
  })
  return found
}

/** The elements that a selector goes through, without what they must hold or not be. */
const elementsOf = (selector: string) =>
  selector.replace(/:(has|not)\((?:[^()]|\([^()]*\))*\)/g, ':$1').split(/[\s>+~]+(?![^(]*\))/)

/** The classes of the element that gets the style; of the nearest one around it when it has none itself. */
const styledBy = (selector: string): string[] =>
  elementsOf(selector)
    .map(classesIn)
    .findLast((classes) => classes.length > 0) ?? []

it('styles a class in the lowest folder that names it, and elsewhere only places it', () => {
  const rules = Object.keys(sheets).flatMap((file) => rulesIn(file).map((rule) => ({ file, rule })))
  const owners = new Map<string, string>()
  for (const { file, rule } of rules)
    for (const name of classesIn(rule.selector)) {
      const owner = owners.get(name)
      if (!owner || ranks.indexOf(folderOf(file)) < ranks.indexOf(owner)) owners.set(name, folderOf(file))
    }

  const restyled = rules.flatMap(({ file, rule }) =>
    rule.selectors.flatMap((selector) => {
      const isOurs = (name: string) => owners.get(name) === folderOf(file)
      const styled = styledBy(selector)
      if (styled.length === 0 || styled.some(isOurs)) return []
      const onlyPlaces = rule.nodes.every((node) => node.type !== 'decl' || PLACING.test(node.prop))
      if (onlyPlaces && classesIn(selector).some(isOurs)) return []
      const where = `${file}: ${selector.replace(/\s+/g, ' ')}`
      return ONCE.includes(where) ? [] : `${where} – .${styled[0]} belongs to ${owners.get(styled[0]!)}/`
    }),
  )
  expect(restyled).toEqual([])
})

it('names a class where a style depends on what another element holds', () => {
  // All such selectors share one list of what to draw anew whenever any text changes. A bare tag on it stands for most
  // of the page, and `*` or `:not()` for all of it.
  const isBare = (selector: string) => {
    const [last, ...around] = elementsOf(selector).toReversed()
    return around.some((element) => element.includes(':has')) && classesIn(last!).length === 0
  }
  const bare = Object.keys(sheets).flatMap((file) => rulesIn(file).flatMap((rule) => rule.selectors.filter(isBare)))
  expect(bare).toEqual([])
})
