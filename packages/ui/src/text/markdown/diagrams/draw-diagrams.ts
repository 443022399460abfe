import { type DiagramResult, diagramHtml } from '../diagram-html.ts';
import type { DiagramTheme } from './colours.ts';
import { currentDiagramTheme, followDiagramTheme, lightTheme } from './page-theme.ts';
import { renderDiagram } from './render-diagram.ts';

/** Finished drawings by theme and source: a text that is shown again shows them at once. */
const drawn = new Map<string, DiagramResult>();
const remembered = 60;

/** Below this scale a wide diagram scrolls instead of shrinking further. */
const smallest = 0.6;

const sourceOf = (container: Element): string => container.querySelector('code.language-mermaid')?.textContent ?? '';

function fitDiagram(container: HTMLElement, image: HTMLImageElement): void {
  const width = image.naturalWidth || image.width;
  if (!width || !container.clientWidth) return;
  image.style.minWidth = width * smallest > container.clientWidth ? `${Math.round(width * smallest)}px` : '';
}

/** Puts a drawing, or what is wrong with the source, into its place in the page. */
export function applyDiagramResult(container: HTMLElement, result: DiagramResult): void {
  if (!container.isConnected) return;
  const source = sourceOf(container);
  container.dataset.mmd = 'err' in result ? 'err' : 'ok';
  container.classList.remove('mmd-busy');
  const shown = container.querySelector<HTMLImageElement>('.md-mmd-img img');
  if ('err' in result) {
    container.innerHTML = diagramHtml(source, result);
  } else if (shown) {
    shown.src = result.url;
    if (result.w && result.h) Object.assign(shown, { width: result.w, height: result.h });
  } else {
    container.innerHTML = diagramHtml(source, result);
    const image = container.querySelector('img') as HTMLImageElement;
    image.src = image.dataset.src as string;
    delete image.dataset.src;
    fitDiagram(container, image);
    image.decode().then(
      () => fitDiagram(container, image),
      () => {},
    );
  }
}

function drawInto(container: HTMLElement, theme: DiagramTheme): void {
  container.dataset.mmd ??= '';
  const source = sourceOf(container);
  const key = `${theme.key}\n${source}`;
  const known = drawn.get(key);
  if (known) {
    applyDiagramResult(container, known);
    return;
  }
  void renderDiagram(source, theme).then((result) => {
    if (!('err' in result)) drawn.set(key, result);
    if (drawn.size > remembered) drawn.delete(drawn.keys().next().value as string);
    if (currentDiagramTheme().key === theme.key) applyDiagramResult(container, result);
  });
}

/** Draws the diagrams below `root` for white paper, in whatever colours the page is. */
export async function drawLightDiagrams(root: Element): Promise<void> {
  for (const container of root.querySelectorAll<HTMLElement>('.md-mmd:not([data-paper])')) {
    const source = sourceOf(container);
    container.innerHTML = diagramHtml(source, await renderDiagram(source, lightTheme()));
    container.dataset.paper = '';
    container.classList.remove('mmd-busy');
    const image = container.querySelector<HTMLImageElement>('img[data-src]');
    if (!image) continue;
    image.src = image.dataset.src as string;
    delete image.dataset.src;
  }
}

function redrawAll(theme: DiagramTheme): void {
  for (const container of document.querySelectorAll<HTMLElement>('.md-mmd.mmd-busy, .md-mmd[data-mmd]')) {
    drawInto(container, theme);
  }
}

/** Draws the diagrams that wait below `root`, and all diagrams of the page again whenever its colours change. */
export function drawDiagrams(root: Element): void {
  const waiting = root.querySelectorAll<HTMLElement>('.md-mmd.mmd-busy:not([data-mmd])');
  if (waiting.length === 0) return;
  followDiagramTheme(redrawAll);
  const theme = currentDiagramTheme();
  for (const container of waiting) drawInto(container, theme);
}
