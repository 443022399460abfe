import { colourCode } from '../../../kit/typeset/index.ts';

const LANGUAGE = /(?:^|\s)(?:language-|lang-|highlight-source-|brush:\s*)([\w+#-]+)/;
/** The renderer draws them, and looks for their source itself. */
const DRAWINGS = '.md-mmd, .md-svg';

/** Notes the language of each code block where the reader looks for it. */
export function markCodeBlocks(body: Element): void {
  for (const block of body.querySelectorAll<HTMLElement>('pre:not([data-lang])')) {
    const code = block.querySelector('code');
    if (block.closest(DRAWINGS)) continue;
    const classes = [code, block, block.parentElement].map((element) => element?.className ?? '').join(' ');
    const language = LANGUAGE.exec(classes)?.[1];
    if (!code && !language) continue;
    block.dataset.lang = language?.toLowerCase() ?? '';
    // Or it would be coloured again whenever it is shown.
    if (code) code.className = '';
  }
}

/** Colours the code of a document that nobody has seen yet. */
export async function colourCodeBlocks(root: Element): Promise<void> {
  const blocks = [...root.querySelectorAll<HTMLElement>('pre[data-lang] > code')];
  await Promise.all(
    blocks.map((code) => {
      const language = code.parentElement?.dataset.lang;
      return language ? colourCode(code, language).catch(() => {}) : undefined;
    }),
  );
}
