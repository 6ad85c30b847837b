import { createRoot } from 'react-dom/client'
import '@/look/theme/theme.css'
import './lookbook.css'
import { Lookbook } from './Lookbook'

createRoot(document.getElementById('root')!).render(<Lookbook />)
