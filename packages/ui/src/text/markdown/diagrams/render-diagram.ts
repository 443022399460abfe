/*
 * Turns a diagram's source into an image URL with its size, or into an error message. Calls to
 * `renderDiagram` queue up behind one another in `last`, because `draw` may set up mermaid anew
 * for its theme, and that setup is shared by all drawings.
 */
import type { DiagramResult } from '../diagram-html.ts';
import { svgDataUrl } from '../svg/index.ts';
import { type DiagramTheme, diagramFont } from './colours.ts';
import { normalizeDiagramSvg } from './normalize-svg.ts';
import { withoutAddresses } from './without-addresses.ts';

let initialisedFor = '';
let count = 0;
let last: Promise<unknown> = Promise.resolve();

const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

async function draw(source: string, theme: DiagramTheme): Promise<DiagramResult> {
  let id = '';
  try {
    const { default: mermaid } = await import('mermaid');
    // Setup is repeated only when the theme differs from that of the previous drawing.
    if (initialisedFor !== theme.key) {
      mermaid.initialize({
        startOnLoad: false,
        securityLevel: 'strict',
        theme: 'base',
        darkMode: theme.dark,
        themeVariables: theme.colours,
        fontFamily: diagramFont,
        htmlLabels: false,
        flowchart: { htmlLabels: false },
        class: { htmlLabels: false },
        secure: [
          'secure',
          'securityLevel',
          'startOnLoad',
          'maxTextSize',
          'suppressErrorRendering',
          'maxEdges',
          'htmlLabels',
          'themeCSS',
          'fontFamily',
          'altFontFamily',
        ],
        suppressErrorRendering: true,
        deterministicIds: true,
      });
      initialisedFor = theme.key;
    }
    count += 1;
    // The counter gives each drawing an id of its own, by which its leftovers can be found.
    id = `jx-mmd-${count}`;
    const { svg, w, h } = normalizeDiagramSvg((await mermaid.render(id, withoutAddresses(source))).svg);
    return { url: svgDataUrl(svg), w, h };
  } catch (error) {
    return { err: messageOf(error) };
  } finally {
    // Elements that rendering may have left in the page are removed, also after an error. The id
    // is still empty if loading or setup failed.
    if (id) for (const left of [id, `d${id}`, `i${id}`]) document.getElementById(left)?.remove();
    // Gives the browser a turn before the next drawing in the queue starts.
    await new Promise((resolve) => setTimeout(resolve));
  }
}

/** Draws a diagram; never rejects. One is drawn at a time, since the renderer has one theme for all. */
export function renderDiagram(source: string, theme: DiagramTheme): Promise<DiagramResult> {
  // This chain relies on `draw` turning its errors into results: a rejected `last` would keep
  // every later drawing from starting.
  const drawn = last.then(() => draw(source, theme));
  last = drawn;
  return drawn;
}
