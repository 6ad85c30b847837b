/** The build's web switch: true in the plain web page build only. */
declare const __WEB_SHELL__: boolean
