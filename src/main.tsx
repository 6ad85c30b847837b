import { createRoot } from 'react-dom/client'
import './look/theme/theme.css'

createRoot(document.getElementById('root')!).render(null)
