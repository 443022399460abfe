import { escapeHtml } from '../../../kit/typeset/index.ts';
import { fenceOf } from './fences.ts';

const content = '\ue000';
const drawn = /^(?:mermaid|svg)$/i;

/**
 * Renders a block of code that is still being written: only what is around the code goes through `render`, once, so a
 * long block costs no more with every line. Gives nothing for other blocks.
 */
export function openCodeRenderer(render: (source: string) => string): (block: string) => string | undefined {
  const frames = new Map<string, string>();
  let former = { code: '', html: '' };
  return (block) => {
    const end = block.indexOf('\n');
    const first = block.slice(0, end < 0 ? block.length : end);
    const fence = fenceOf(first);
    if (end < 0 || !fence || fence.prefix || drawn.test(fence.info)) return undefined;
    const code = block.slice(end + 1);
    const last = fenceOf(code.slice(code.trimEnd().lastIndexOf('\n') + 1).trimEnd());
    if (last && !last.info && last.run.startsWith(fence.run)) return undefined;
    let frame = frames.get(first);
    if (frame === undefined) {
      frame = render(`${first}\n${content}\n${fence.run}`);
      frames.set(first, frame);
    }
    const html =
      code.slice(0, former.code.length) === former.code
        ? former.html + escapeHtml(code.slice(former.code.length))
        : escapeHtml(code);
    former = { code, html };
    return frame.replace(`${content}\n`, () => (code.endsWith('\n') ? html : `${html}\n`));
  };
}
