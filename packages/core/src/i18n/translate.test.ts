/*
 * Exercises translation from lookup to retelling: fallback to English, filled placeholders, word
 * forms by number, names of keys, and texts that were said in one language and are read in
 * another. The interface language and the packs are module state, so the tests set them and a hook
 * puts Chinese back and drops the French pack. Where two computers talk, the text and its source
 * are made in the speaker's language first, and the language is switched before the listener reads
 * them.
 */
import { afterEach, expect, it } from 'vitest';
import {
  filledKeyPatterns,
  fromEnglish,
  glyphShortcuts,
  hearSources,
  inOwnLanguage,
  langForLocale,
  mt,
  parsePack,
  partsInOwnLanguage,
  retold,
  setKeySigns,
  setLang,
  setPack,
  sourceOfParts,
  sourceText,
  translated,
  tx,
  webLanguages,
} from './index.ts';

afterEach(() => {
  setLang('zh');
  setPack('fr', null);
});

it('translates by own entries, falls back to English, and fills values as they are', () => {
  setPack('fr', parsePack('{"共 {n} 个":"{n} en tout","删除「{name}」":"Supprimer {name}, {name} ?"}'));
  setLang('fr');
  // Values go in through a replacer function and in a single pass, so `$&` is no replacement
  // pattern and the `{n}` inside the name is not filled again.
  expect(tx('删除「{name}」', { name: '$& {n}' })).toBe('Supprimer $& {n}, $& {n} ?');
  expect(tx('删除「{name}」')).toBe('Supprimer {name}, {name} ?');
  expect(tx('浏览器预览书库')).toBe('Browser preview library');
  // `constructor` and `toString` exist on every plain object; the lookups ask for own members, so
  // neither counts as an entry or a value.
  expect([tx('constructor'), tx('{toString}', {})]).toEqual(['constructor', '{toString}']);
  expect(mt('中文', 'other')).toBe('other');
});

it('keeps apart what Chinese writes alike', () => {
  expect([tx('摇摆'), tx('摇摆⟨音乐⟩')]).toEqual(['摇摆', '摇摆']);
  setLang('en');
  // The note in `⟨⟩` is part of the key but is never shown: a text without a translation comes
  // back with the note cut off.
  expect([tx('摇摆'), tx('摇摆⟨音乐⟩'), tx('没有⟨译文⟩')]).toEqual(['Shaky', 'Swing', '没有']);
});

it('gives what came in two languages in a third, where the pack has that meaning', () => {
  const latency = { zh: '延迟', en: 'Latency' };
  setPack('fr', { 延迟: 'Latence', '延迟⟨Delay⟩': 'Écho' });
  const names = () => [translated({ zh: '延迟', en: 'Delay' }), translated(latency)];
  expect(names()).toEqual(['延迟', '延迟']);
  setLang('fr');
  // The pack's plain `延迟` could mean either word. Only the key with the English note settles it,
  // so `Latency`, which has no such key, stays English.
  expect(names()).toEqual(['Écho', 'Latency']);
});

it('picks the word that fits a number', () => {
  setPack('fr', { '{n} 张卡片': '{n} {n|carte|cartes}' });
  setLang('fr');
  expect([1, '1', 2, 11].map((n) => tx('{n} 张卡片', { n }))).toEqual(['1 carte', '1 carte', '2 cartes', '11 cartes']);
});

it.each([
  { lang: 'ru', forms: 'карточка|карточки|карточек', expected: [2, 0, 1, 2, 0, 1, 2, 2] },
  { lang: 'fr', forms: 'carte|cartes', expected: [0, 0, 1, 1, 1, 0, 1, 1] },
] as const)('counts in $lang', ({ lang, forms, expected }) => {
  setPack(lang, { '{n} 张卡片': `{n|${forms}}` });
  setLang(lang);
  // In Russian 3 takes the second form, and so does the fraction 1.5; `1,021` is read as 1021 and
  // takes the first, like 1. What is no number takes the last form. French counts 0 and 1.5 as
  // one.
  const words = [0, 1, 3, 11, '1,021', '1.5', 'viele', ''].map((n) => tx('{n} 张卡片', { n }));
  expect(words).toEqual(expected.map((at) => forms.split('|')[at]));
  // The hook clears French but not Russian, so the pack is taken away here, which also sends the
  // next lookup to English.
  setPack(lang, null);
  // This text comes in English, and so does its way to count.
  expect(tx('{n} 个集合', { n: 0 })).toBe('0 collections');
});

// All four are valid JSON, so the refusal comes from the checks on shape. `typeof` calls an array
// and null objects too, which is why these need checks of their own.
it.each(['[]', 'null', '{"a":1}', '"text"'])('refuses %s as a language pack', (json) => {
  expect(() => parsePack(json)).toThrow();
});

it.each([
  ['撤销（⌘Z）', '撤销（Ctrl+Z）'],
  ['⌃⌘F', 'Ctrl+F'],
  ['⇧⌘z 或 ⌥↩', 'Ctrl+Shift+Z 或 Alt+Enter'],
  ['按住 ⌥ 拖动', '按住 Alt 拖动'],
  ['drag with ⌥; settings (⌘,)', 'drag with Alt; settings (Ctrl+,)'],
  ['⌘Enter，⌘[', 'Ctrl+Enter，Ctrl+['],
  ['没有快捷键', '没有快捷键'],
])('writes the keys of %s for Windows', (text, expected) => {
  // The modifiers come out in a fixed order, so `⇧⌘` gives Ctrl before Shift, and `⌃⌘` together
  // make a single Ctrl.
  expect(glyphShortcuts(text)).toBe(expected);
});

it('calls keys what German keyboards do', () => {
  setLang('de');
  expect(glyphShortcuts('Rückgängig (⇧⌘Z)')).toBe('Rückgängig (Strg+Umschalt+Z)');
  // The backslash is now written as `#`, while `=` has no entry and stays as it is.
  setKeySigns({ '\\': '#' });
  expect(glyphShortcuts('⇧⌘\\ ⌘=')).toBe('Strg+Umschalt+# Strg+=');
  // The hook does not reset key signs, so they are emptied here for the tests that follow.
  setKeySigns({});
});

it('recognises a source text whose placeholders were filled', () => {
  const entries = { '数到第 {n} 只羊': '', '{name}：{value}': '', '第 {a} (共 {b}) 页？': '' };
  setPack('fr', entries);
  setLang('fr');
  const match = (text: string) => {
    const found = filledKeyPatterns().flatMap(({ re, key, names }) => {
      const values = re.exec(text)?.slice(1);
      return values ? [[key, Object.fromEntries(names.map((name, index) => [name, values[index]]))]] : [];
    });
    return found[0];
  };
  expect(match('数到第 12 只羊')).toEqual(['数到第 {n} 只羊', { n: '12' }]);
  // Brackets in a key stand for themselves, and a value may hold a line break.
  expect(match('第 1\n (共 2) 页？')).toEqual(['第 {a} (共 {b}) 页？', { a: '1\n', b: '2' }]);
  // The key `{name}：{value}` has nothing but a colon of its own. It must not match, or many a
  // labelled text would be taken for it.
  expect(match('甲：乙')).toBeUndefined();
  // The patterns follow the current language, so a key that only the French pack has is gone in
  // English.
  setLang('en');
  expect(filledKeyPatterns().some(({ key }) => key === '数到第 {n} 只羊')).toBe(false);
});

it.each([
  ['zh-Hans-CN', 'zh'],
  ['pt_BR.UTF-8', 'pt'],
  ['nl', 'en'],
])('speaks to a %s system in %s', (tag, lang) => {
  // Only what stands before the first `-`, `_` or `.` counts, so `pt_BR.UTF-8` is read as `pt`.
  expect(langForLocale(tag)).toBe(lang);
});

it('puts what an engine or another computer says in English into the own language, where that is known', () => {
  // An English text is known either by the note in a pack's key or as the built-in English of a
  // Chinese key, also with its placeholder filled.
  setPack('fr', {
    '找不到文件：{a}⟨The file is not there: {a}⟩': 'Fichier introuvable : {a}',
    运行命令: 'Exécuter',
    '打开「{name}」': 'Ouvrir « {name} »',
  });
  const said = ['The file is not there: a.wav', 'Run command', 'Open “A”', 'Nobody knows this'];
  setLang('en');
  expect(said.map(fromEnglish)).toEqual(said);
  setLang('fr');
  expect(said.map(inOwnLanguage)).toEqual([
    'Fichier introuvable : a.wav',
    'Exécuter',
    'Ouvrir « A »',
    'Nobody knows this',
  ]);
});

it('asks for web pages in the language of the interface first', () => {
  const asked = (['zh', 'en', 'de'] as const).map((lang) => {
    setLang(lang);
    return webLanguages();
  });
  // Doubles are dropped: German has the same tag and id, so `de` is listed once.
  expect(asked).toEqual(['zh-CN,zh,en', 'en-US,en', 'de,en']);
});

it('has a device tell in its own language what a computer says in another one', () => {
  const say = () => [
    tx('书库没能打开'),
    tx('「{name}」没下载完：{reason}', { name: 'a.pdf', reason: tx('密码不对，再试一次') }),
    tx('已导入 {n} 份原文', { n: 1 }),
    'Nobody knows this',
  ];
  // The pack lacks the download and password texts, so a French speaker says those in English and
  // the listener must cope with the mixture.
  setPack('fr', {
    书库没能打开: 'Impossible d’ouvrir',
    '已导入 {n} 份原文': '{n} {n|carte importée|cartes importées}',
  });
  const heard = (lang: 'zh' | 'en' | 'fr', from: 'zh' | 'en' | 'fr') => {
    setLang(from);
    // The source is taken while the speaker's language is still set; the listener gets the pair.
    const said = say().map((text) => [text, sourceText(text)] as const);
    setLang(lang);
    return said.map(([text, source]) => inOwnLanguage(retold(text, source)));
  };
  const langs = ['zh', 'en', 'fr'] as const;
  for (const lang of langs) {
    setLang(lang);
    const own = say();
    for (const from of langs) expect(heard(lang, from), `${from} to ${lang}`).toEqual(own);
  }
});

it.each([
  'Failed to connect to server',
  'fetch failed',
  'Must be connected to network',
  'Version not supported',
  'Error: foo: Bar',
])('leaves "%s", which others have said, as it is', (text) => {
  setPack('fr', { '范围 {a}–{b}': 'De {a} à {b}' });
  setLang('en');
  // `Error: foo: Bar` looks like a label with a value, but without a known source it must pass
  // through unchanged.
  expect(sourceText(text)).toBeUndefined();
  setLang('fr');
  expect(inOwnLanguage(text)).toBe(text);
});

it('tells card texts of several parts in another language, and leaves what a call was given', () => {
  const say = () => {
    const what = tx('点 {object}', { object: '“Send”' });
    const app = { app: 'Mail', what };
    // The flag is passed on as `isOurs`. The command, `Cancel`, the app and the quoted objects are
    // what a call was given, so they read alike in both languages.
    return [
      [`Gardener · ${tx('运行命令')}`, true],
      [
        tx(
          '这一步：{what}\n\n选「这个应用都允许」后，这段对话里读取、操作「{app}」不再询问（提交、发送、删除这类仍然每次问）。',
          app,
        ),
        false,
      ],
      [
        tx('这一步可能不能撤销，每次都要你确认。\n{steps}', {
          steps: `1. ${what}\n⚠ 2. ${tx('长按 {object}', { object: '“OK”' })}`,
        }),
        false,
      ],
      [
        `git commit -m “Tap: me”\nCancel\n${tx('在沙箱外运行，文件夹是 Bot 能改的：里面的配置和脚本也会照着执行')}`,
        false,
      ],
    ] as const;
  };
  const langs = ['zh', 'en'] as const;
  for (const lang of langs)
    for (const from of langs) {
      setLang(from);
      const said = say();
      // A text without a known source stands for itself.
      const sources = said.map(([text, isOurs]) => [text, sourceOfParts(text, isOurs) ?? text]);
      setLang(lang);
      hearSources(Object.fromEntries(sources));
      expect(
        said.map(([text, isOurs]) => partsInOwnLanguage(text, isOurs)),
        `${from} to ${lang}`,
      ).toEqual(say().map(([text]) => text));
    }
});

it('knows short words of a computer by their source, and shows no Chinese to who reads none', () => {
  setPack('fr', { '每天 {t}': 'Chaque jour à {t}' });
  setLang('fr');
  // `怪` has a source but no translation, so the listener keeps `Odd one` instead of seeing
  // Chinese.
  hearSources({ 'News · Every day at 09:00\n\nCancel': 'News · 每天 09:00\n\nCancel', 'Odd one': '怪' });
  expect(['News · Every day at 09:00\n\nCancel', 'Odd one'].map((text) => partsInOwnLanguage(text))).toEqual([
    'News · Chaque jour à 09:00\n\nCancel',
    'Odd one',
  ]);
});

it('translates no name of a file', () => {
  expect(inOwnLanguage(tx('找不到原文：{path}', { path: '笔记' }))).toBe('找不到原文：笔记');
  setLang('en');
  // The path passes through unchanged in both directions, even when it is an ordinary word such as
  // `笔记` or `Notes`.
  expect(inOwnLanguage('找不到原文：笔记')).toBe('Source not found: 笔记');
  expect(sourceText('Source not found: Notes')).toBe('找不到原文：Notes');
});
