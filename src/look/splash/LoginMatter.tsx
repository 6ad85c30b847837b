import './splash.css'

/** The sky behind the login form and the splash. */
export const LoginMatter = () => <div className="splash-sky" aria-hidden />
