import type { Plugin } from 'vite';
import { joinedTexts } from './english-table.ts';
import { withScript } from './policy.ts';

const source = '/english.ts';

/**
 * Asks for the English texts, which every language but Chinese needs, before anything else. Scripts of a page run in
 * their order, so the interface finds the texts when it starts. A page settles its language by the same rule in
 * `startPageLanguage`; a doubtful choice loads them.
 */
const asking = (address: string): string =>
  `{let own;try{own=localStorage.getItem('kq:lang')}catch{}` +
  `if(own?own!=='"zh"':!/^zh([-_.]|$)/i.test(navigator.languages[0]))` +
  `document.write('<script type="module" blocking="render" crossorigin src="${address}"><\\/script>')}`;

/** Lets a page load the English dictionary only when its language needs it. */
export const englishTexts = (): Plugin => ({
  name: 'english-texts',
  renderChunk(code, { facadeModuleId }) {
    if (!facadeModuleId?.endsWith(`/src/renderer${source}`)) return null;
    return `Object.assign(globalThis, { lumivaneEnglish: ${joinedTexts(code, 'lumivaneEnglish')} });`;
  },
  transformIndexHtml: {
    order: 'post',
    handler(html, { path, bundle }) {
      if (path.endsWith('widget-host.html')) return;
      const chunks = Object.values(bundle ?? {}).filter((part) => part.type === 'chunk');
      const chunk = chunks.find(({ facadeModuleId }) => facadeModuleId?.endsWith(`/src/renderer${source}`));
      if (bundle && !chunk) throw new Error('The English texts have no chunk of their own');
      return withScript(html, asking(chunk ? `./${chunk.fileName}` : source));
    },
  },
});
