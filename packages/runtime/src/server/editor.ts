import type { Pages } from './pages.ts';

let editor: Pages | undefined;

/**
 * Has the requests for `origins.editor` answered; without an argument they are refused again. That origin is of the
 * application's own site, so a frame keeps its cookies there. The runtime asks for no secret: `site` must.
 */
export function serveEditor(site?: Pages): void {
  editor = site;
}

export const editorSite = (): Pages | undefined => editor;
