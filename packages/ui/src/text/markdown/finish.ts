import { colourCode, fillCode, fillFormulas } from '../../kit/typeset/index.ts';
import { tagHanLang } from './cards/han-lang.ts';
import { drawLightDiagrams } from './diagrams/index.ts';

/** Does now, and for white paper, what markdown HTML would get by and by in the page: formulas, colours, diagrams. */
export async function finishMarkdown(root: HTMLElement): Promise<void> {
  const colours = [...root.querySelectorAll<HTMLElement>('pre > code:not(:has(*))')].map((code) => {
    const language = /(?:^|\s)language-(\S+)/.exec(code.className)?.[1];
    return language && colourCode(code, language);
  });
  await Promise.all([...colours, fillCode(root), fillFormulas(root)]);
  await drawLightDiagrams(root);
  tagHanLang(root);
}
