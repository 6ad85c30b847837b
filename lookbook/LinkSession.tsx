import { createRoot } from 'react-dom/client'
import '@/look/theme/theme.css'
import { LinkSessionView } from '@/link/view/SessionView'
import '@/link/window/window.css'

/** Shows the remote desktop that runs in this page. Journeys without a server load it into theirs. */
function showLinkSession(full: boolean): void {
  const root = document.body.appendChild(document.createElement('div'))
  root.className = full ? 'link-window link-window-within' : ''
  createRoot(root).render(<LinkSessionView full={full} />)
}

Object.assign(window, { showLinkSession })
