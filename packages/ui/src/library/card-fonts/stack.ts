import { getLang } from '@lumivane/core/i18n';
import { CHOICES, choiceOf, type Script } from './catalogue.ts';
import type { FontSelection } from './settings.ts';

export type CjkScript = 'zh' | 'ja' | 'ko';

const ORDERS: Record<CjkScript, CjkScript[]> = {
  zh: ['zh', 'ja', 'ko'],
  ja: ['ja', 'zh', 'ko'],
  ko: ['ko', 'zh', 'ja'],
};
const WRITTEN_IN_CYRILLIC = ['ru', 'uk', 'be', 'bg', 'sr', 'mk', 'kk', 'ky', 'mn', 'tg'];

const scriptOf = (language: string): string => {
  const [code = ''] = language.toLowerCase().split('-');
  return WRITTEN_IN_CYRILLIC.includes(code) ? 'cyr' : code;
};

/** The scripts of the interface's and the system's languages, and those for which the user chose a font. */
function scriptsInUse(selection: FontSelection): Script[] {
  const read = [getLang(), ...navigator.languages].map(scriptOf);
  return (['zh', 'ja', 'ko', 'cyr'] as const).filter(
    (script) => read.includes(script) || selection[script] !== CHOICES[script][0].id,
  );
}

export interface FontStack {
  css: string;
  titleCss: string;
  /** Ids of the downloadable fonts in it. */
  dl: string[];
}

/** The font lists of cards. `first` is the script whose forms of shared characters show. */
export function cardFontStack(
  selection: FontSelection,
  first?: CjkScript,
  inUse: readonly Script[] = scriptsInUse(selection),
  language: string = getLang(),
): FontStack {
  const spoken = scriptOf(language);
  const order = ORDERS[first ?? (spoken === 'ja' || spoken === 'ko' ? spoken : 'zh')];
  const needed = order.filter((script) => inUse.includes(script) || (script === 'zh' && first === 'zh'));
  const chosen = (script: Script) => choiceOf(script, selection[script]);
  const cjk = [...new Set([...needed, 'zh' as const])].map(chosen);
  const latin = chosen('latin');
  const all = [...(inUse.includes('cyr') ? [chosen('cyr')] : []), latin, ...cjk];
  const generic = latin.id === 'mono' ? 'monospace' : (cjk[0]?.generic ?? 'sans-serif');
  return {
    css: [...all.map(({ css }) => css), generic].join(', '),
    titleCss: [...all.map(({ css, titleCss }) => titleCss ?? css), generic].join(', '),
    dl: all.flatMap(({ dl }) => dl ?? []),
  };
}
