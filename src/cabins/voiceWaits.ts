/* What the open cabin tells while its voice waits for the people there. The journal knows these texts again. */

export const MEMBER_KEYS_NOTICE = 'Ждём защищённые данные участников – затем подключим голос'
export const RECIPIENT_REVIEW_NOTICE = 'Проверьте участников каюты – затем подключим защищённый разговор'
