import { isRecord } from '@lumivane/core/formats';
import { isLang, mt } from '@lumivane/core/i18n';
import { cleanTranslation } from '@lumivane/core/text';
import { useAppStore } from '../../frame/app/index.ts';
import { preference } from '../../kit/preferences/index.ts';
import { languageName } from '../../text/translation/index.ts';

/** Off at first: it sends what is typed into the search box to a model. */
export const crossLanguage = preference('search-cross-language', false);

/** The empty text stands for a query that has no translation. */
const translations = preference<Record<string, unknown>>('search-translations', {}, (stored) =>
  isRecord(stored) ? stored : undefined,
);
const underWay = new Map<string, Promise<string | null>>();

const LONGEST_QUERY = 200;
const MOST_REMEMBERED = 500;

const instruction = (name: string): string =>
  mt(
    `你把搜索框里的查询翻成${name}，用来在学习资料里检索。只输出译文，一行，不加引号和解释。术语用${name}教材里的标准说法（比如数学名词），人名、公式、编号照原样。`,
    `You translate a search query into ${name} so it can be used to search study materials. Output only the translation, on one line, with no quotes or explanation. Use the standard ${name} textbook term (e.g. for mathematical terms); keep names, formulas and numbers as they are.`,
  );

async function ask(key: string, query: string, lang: string): Promise<string | null> {
  const ai = useAppStore.getState().platform?.ai;
  if (!ai) return null;
  const answer = await ai.complete({
    system: instruction(languageName(lang)),
    prompt: `<query>${query}</query>`,
    fast: true,
  });
  const translation = cleanTranslation(answer, query, lang);
  // A name or a formula comes back as it is, and would do so again.
  if (translation !== null || answer.replace(/<\/?query>/g, '').trim() === query) {
    const latest = Object.entries(translations.get()).slice(1 - MOST_REMEMBERED);
    translations.set(Object.fromEntries([...latest, [key, translation ?? '']]));
  }
  return translation;
}

/** A query in another language, asked of a model once on this device; null when there is none, for whatever reason. */
export async function translateQuery(text: string, lang: string): Promise<string | null> {
  const query = text.trim();
  const key = `${lang}:${query}`;
  const known = translations.get()[key];
  if (typeof known === 'string') return known || null;
  if (!crossLanguage.get() || query.length > LONGEST_QUERY || !isLang(lang)) return null;
  const asking =
    underWay.get(key) ??
    ask(key, query, lang)
      .catch(() => null)
      .finally(() => underWay.delete(key));
  underWay.set(key, asking);
  return asking;
}
