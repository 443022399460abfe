import { detectLang } from './detect-lang.ts';

/** A model's one-line translation without what models add to it; null when it is no usable translation. */
export function cleanTranslation(answer: string, original: string, target: string): string | null {
  const line = answer
    .replace(/<\/?(?:t|translation|query)>/gi, '')
    .split(/\r?\n/)
    .map((text) => text.trim())
    .find(Boolean);
  const text = (line ?? '')
    .replace(/^(?:译文|翻译|translation)\s*[:：]\s*/i, '')
    .replace(/^["'“‘「『]+|["'”’」』]+$/g, '')
    .trim();
  const asked = original.trim();
  if (!text || text === asked || text.length > 4 * asked.length + 60) return null;
  const guess = detectLang(text);
  const mayBe = guess && !guess.sure && ['en', 'fr', 'es'].includes(target);
  return guess?.lang === target || mayBe ? text : null;
}
