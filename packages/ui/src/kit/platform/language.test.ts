/*
 * Starts the page's language module again and again over the same `localStorage`, as successive
 * page loads would, and checks which language and texts each start settles on. Storage is emptied
 * before each test, so its first `load` is a first launch unless the test stores a choice.
 */
import { afterAll, beforeEach, expect, it, vi } from 'vitest';

beforeEach(() => localStorage.clear());
// Other files of this worker share the language.
afterAll(async () => (await import('@lumivane/core/i18n')).setLang('zh'));

/** Loads the page anew and settles its language. */
async function load(preferred: string[]) {
  // Drops the cached modules, so that `language.ts` and the i18n module imported after it are new
  // and share one state.
  vi.resetModules();
  const page = await import('./language.ts');
  const { getLang, isFirstLaunch, tx } = await import('@lumivane/core/i18n');
  page.startPageLanguage(preferred);
  return { ...page, lang: getLang(), first: isFirstLaunch(), named: document.documentElement.lang, tx };
}

it('keeps the language of the very first launch', async () => {
  expect(await load(['zh-Hant-TW', 'en'])).toMatchObject({ lang: 'zh', first: true, named: 'zh-CN' });
  expect(await load(['en'])).toMatchObject({ lang: 'zh', first: false });
});

it('speaks a chosen language with its downloaded pack, and without it in English', async () => {
  const page = await load(['en']);
  expect(() => page.keepPagePack('fr', 'not a pack')).toThrow();
  page.keepPagePack('fr', '{"浏览器预览书库":"Bibliothèque d’essai"}');
  page.choosePageLanguage('fr');
  const next = await load([]);
  expect([next.lang, next.tx('浏览器预览书库'), next.keptPagePacks()]).toEqual(['fr', 'Bibliothèque d’essai', ['fr']]);
  // Takes away the pack but not its build mark. The next start therefore requests nothing, finds
  // no pack and, with `fr` still chosen, shows English.
  next.dropPagePack('fr');
  expect((await load([])).tx('浏览器预览书库')).toBe('Browser preview library');
});

it('takes up the pack that came with an update, and does without where there is none', async () => {
  // The first start uses up the 200 and keeps that pack under the current build. The second then
  // asks for nothing, which leaves the 404 for `ko`.
  const answers = [{ status: 200, responseText: '{"浏览器预览书库":"Neu"}' }, { status: 404 }];
  class Request {
    open() {}
    send() {
      Object.assign(this, answers.shift());
    }
  }
  vi.stubGlobal('XMLHttpRequest', Request);
  localStorage.setItem('kq:pack:de', '{"浏览器预览书库":"Alt"}');
  localStorage.setItem('kq:pack-build:de', '0.0.1+1');
  expect((await load(['de-CH'])).tx('浏览器预览书库')).toBe('Neu');
  expect((await load([])).tx('浏览器预览书库')).toBe('Neu');
  expect(answers).toHaveLength(1);
  localStorage.clear();
  expect(await load(['ko'])).toMatchObject({ lang: 'en', first: true });
  vi.unstubAllGlobals();
});
