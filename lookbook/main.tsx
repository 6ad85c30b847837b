import { createRoot } from 'react-dom/client'
import '@/look/theme/theme.css'
import './lookbook.css'
import { CabinAlone } from './Cabins'
import { Lookbook } from './Lookbook'

const cabin = new URLSearchParams(location.search).get('cabin')

createRoot(document.getElementById('root')!).render(cabin ? <CabinAlone title={cabin} /> : <Lookbook />)
