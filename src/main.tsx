import { bootApplication } from '@/shell/boot/bootApplication'

bootApplication()
