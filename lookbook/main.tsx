import { createRoot } from 'react-dom/client'
import '@/look/theme/theme.css'
import './lookbook.css'
import { CabinAlone } from './Cabins'
import { DancersAlone } from './Dancers'
import { Lookbook } from './Lookbook'

const query = new URLSearchParams(location.search)
const cabin = query.get('cabin')
const page = cabin ? <CabinAlone title={cabin} /> : query.has('dancers') ? <DancersAlone /> : <Lookbook />

createRoot(document.getElementById('root')!).render(page)
