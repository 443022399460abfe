import { onBrowserSession } from '../browser/index.ts';
import { handle } from '../channels/index.ts';
import { ownView } from '../guests/index.ts';

const relay = () => import('./relay.ts');

/** Puts the script that translates and marks web pages into every frame, and lets windows talk with it. */
export function registerFrameInject(): void {
  onBrowserSession(async (session) => (await relay()).inject(session));
  handle('pageScript:tell', async (sender, guest, order, frame) => {
    const view = ownView(sender, guest);
    if (view) (await relay()).tell(view.guest, order, frame);
  });
  handle('pageScript:picture', async (sender, guest, url) =>
    (await relay()).loadedPicture(ownView(sender, guest)?.guest, url),
  );
}
