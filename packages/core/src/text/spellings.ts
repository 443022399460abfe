const WRITTEN_OUT: Record<string, string> = { ä: 'ae', ö: 'oe', ü: 'ue', ß: 'ss' };
const UMLAUTS: Record<string, string> = { ae: 'ä', oe: 'ö', ue: 'ü' };

const writtenOut = (text: string): string => text.replace(/[äöüß]/g, (letter) => WRITTEN_OUT[letter]!);

/** A word in lower case as it is, then as German writes it with its own letters and without them: `groesse`, `größe`. */
export function germanSpellings(word: string): string[] {
  const umlauts = word.replace(/[ao]e|(?<![aeq])ue/g, (pair) => UMLAUTS[pair]!);
  return [...new Set([word, umlauts, umlauts.replaceAll('ss', 'ß'), writtenOut(word)])];
}

/** Scripts whose signs above and below the letters people leave out; in Japanese and Indian ones they are letters of their own. */
const BARE = '\\p{Script=Latin}\\p{Script=Greek}\\p{Script=Cyrillic}\\p{Script=Arabic}\\p{Script=Hebrew}';
const ACCENT = new RegExp(`(?<=[${BARE}]\\p{M}*)\\p{M}`, 'gu');

const withoutAccents = (text: string): string =>
  text.normalize('NFD').replace(ACCENT, '').normalize('NFC').replaceAll('ß', 'ss');

/** Whether a name has in it what somebody typed, whatever the case, the accents and the spelling of umlauts. */
export function isInName(typed: string, name: string): boolean {
  const [part, whole] = [typed, name].map((text) => text.normalize('NFC').toLowerCase()) as [string, string];
  const has = (text: string, sought: string) => withoutAccents(text).includes(withoutAccents(sought));
  return has(whole, part) || has(writtenOut(whole), writtenOut(part));
}
