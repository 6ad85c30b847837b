/** What a record has of the person with that nick, which may be any text, "constructor" too. */
export const ofNick = <T>(record: Readonly<Record<string, T>> | undefined, nick: string): T | undefined =>
  record && Object.hasOwn(record, nick) ? record[nick] : undefined
