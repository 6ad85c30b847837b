import '@/look/theme/theme.css' // first: where a screen lays a control out, its own style sheet has the last word
import { bootApplication } from '@/shell/boot/bootApplication'

bootApplication()
