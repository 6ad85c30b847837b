/*
 * Renders one view picked once from the address's query: a single cabin, a single link, the
 * dancers, or else the whole lookbook.
 */
import { createRoot } from 'react-dom/client'
import '@/look/theme/theme.css'
import './lookbook.css'
import { CabinAlone } from './Cabins'
import { DancersAlone } from './Dancers'
import { LinkAlone } from './Links'
import { Lookbook } from './Lookbook'

const query = new URLSearchParams(location.search)
const cabin = query.get('cabin')
const link = query.get('link')

function page() {
  if (cabin) return <CabinAlone title={cabin} />
  if (link) return <LinkAlone title={link} />
  // Mere presence counts here: `?dancers` is enough, while an empty `cabin=` or `link=` falls
  // through.
  return query.has('dancers') ? <DancersAlone /> : <Lookbook />
}

createRoot(document.getElementById('root')!).render(page())
