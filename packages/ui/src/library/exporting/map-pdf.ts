import { tx } from '@lumivane/core/i18n';
import { fileNameOf } from '../../frame/app/index.ts';
import { finishMarkdown } from '../../text/markdown/index.ts';
import { type ExportJob, runExport } from './job.ts';
import { pageToPdf } from './page-to-pdf.ts';
import { withStage } from './stage.ts';

const MARGIN = 40;
const FURNITURE = '.grip, .fold, .go, .link-handle, .drop-line, .drop-path, .map-frame';

const RULES = `
.map-world { transform-origin: 0 0 }
.map-world svg { overflow: visible }
.map-world * { box-shadow: none !important; filter: none !important }
.map-box, .relation-node:not(.describes) > button { outline: 1px solid #dedee3 }
.relation-node.describes > button { outline: 1.5px solid var(--own) }`;

/** A whole map, with every card in its place. */
export interface DrawnMap {
  viewport: HTMLElement;
  bounds: { x: number; y: number; width: number; height: number };
}

/**
 * Hands a map over as one page of its own size. Since a canvas holds only what is in sight, `draw` is asked to draw all
 * of it on a stage.
 */
export function exportMapPdf(
  title: string,
  draw: (stage: HTMLElement, job: ExportJob) => Promise<DrawnMap>,
): Promise<void> {
  return runExport(tx('{title}（节点）.pdf', { title: fileNameOf(title) }), async (job) => {
    const { viewport, bounds } = await withStage((stage) => draw(stage, job));
    job.step(tx('正在生成 PDF…'));
    const size = { width: Math.ceil(bounds.width + 2 * MARGIN), height: Math.ceil(bounds.height + 2 * MARGIN) };
    const frame = Object.assign(document.createElement('div'), { className: 'mindmap' });
    frame.style.cssText = `width:${size.width}px;height:${size.height}px;background:#fff`;
    frame.append(viewport);
    viewport.style.transform = `translate(${MARGIN - bounds.x}px, ${MARGIN - bounds.y}px)`;
    for (const piece of viewport.querySelectorAll(FURNITURE)) piece.remove();
    for (const selected of viewport.querySelectorAll('.selected')) selected.classList.remove('selected');
    await finishMarkdown(viewport);
    return pageToPdf(frame, { title, size, rules: RULES }, job);
  });
}
