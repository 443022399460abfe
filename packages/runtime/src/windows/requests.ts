/*
 * Connects messages from pages with the application: addresses to open outside, the wish to quit,
 * and the paths of files that a page holds under an id.
 */
import { tellApp } from '../application/index.ts';
import { own } from '../codec/index.ts';
import { handle, listen } from '../messages/index.ts';
import { openOutside } from '../shell/index.ts';
import type { OwnWindow } from './window.ts';

/** What the runtime's own part of each page asks for. */
export function answerOwnRequests(): void {
  listen(own.outside, (_sender, address: string) =>
    openOutside(address).catch((error) => console.error(error.message)),
  );
  listen(own.quit, () => tellApp('quitAsked'));
  handle(own.paths, async ({ window }, id: string) => {
    const page = await (window as OwnWindow).page;
    const asked = `globalThis[Symbol.for('lumivane.page')].asked.get(${JSON.stringify(id)})`;
    const count = Number(await page.evaluate(`${asked}.length`));
    const path = async (index: number) => {
      // Without being asked for a value, the browser answers with a handle to the object, and
      // DOM.getFileInfo needs that objectId.
      const { result } = await page.send('Runtime.evaluate', { expression: `${asked}[${index}]` });
      const info = await page.send('DOM.getFileInfo', { objectId: result.objectId }).catch(() => ({ path: '' }));
      return info.path;
    };
    const paths = await Promise.all(Array.from({ length: count }, (_, index) => path(index)));
    // The application hears only of real paths, while the page gets the empty ones too, so each
    // index still matches its file.
    tellApp('filesGiven', paths.filter(Boolean));
    return paths;
  });
}
