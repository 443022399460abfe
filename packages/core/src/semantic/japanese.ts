/** Forms of these characters that stand in many names, while people look for the ordinary ones. */
const NAME_FORMS: Record<string, string> = { 髙: '高', 﨑: '崎', 𠮷: '吉' };
const FORM_OF = new Map(Object.entries(NAME_FORMS).map(([form, character]) => [character, form]));

/** From a hiragana to the katakana of the same sound. */
const TO_KATAKANA = 0x60;
const shifted = (character: string, by: number): string => String.fromCharCode(character.charCodeAt(0) + by);

/** Katakana as hiragana, and names in their ordinary characters: text in which either spelling finds the other. */
export const foldJapanese = (text: string): string =>
  text.replace(/[ァ-ヶ髙﨑𠮷]/gu, (character) => NAME_FORMS[character] ?? shifted(character, -TO_KATAKANA));

/** A pattern for all characters that are the same to `foldJapanese`. */
export function spellingsOf(character: string): string {
  const folded = foldJapanese(character);
  const other = /[ぁ-ゖ]/.test(folded) ? shifted(folded, TO_KATAKANA) : FORM_OF.get(folded);
  return other ? `(?:${folded}|${other})` : character;
}
