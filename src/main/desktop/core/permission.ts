/*
 * Asks for the system's permissions, or opens the settings pane where the user can grant them, and
 * answers with the status. The live picture has a path of its own through askForPicture; the other
 * kinds either run the tool's request or, on macOS, open a pane, then read the status anew.
 */
import type { DesktopPermission, DesktopStatus } from '@lumivane/core/channels';
import type { Context } from './context.ts';
import type { Status } from './status.ts';
import { askStreamer, fakeScreen, forgetPermission, openPane, revealBundle } from './system.ts';

const PATIENCE = 120_000;

/** Leads the user to the system's permissions. */
export function createPermission({ paths, platform, host }: Context, status: Status) {
  const isMac = platform === 'darwin';
  const isGranted = (permission: 'accessibility' | 'screenRecording') =>
    status.lastPermissions()?.[permission] === 'granted';

  async function askForPicture(): Promise<DesktopStatus> {
    const { screen } = paths();
    if (!isMac || !screen) return status.status();
    // An earlier decision is dropped only where it is not a grant, so a permission that works is
    // not lost by asking again.
    if (status.screenLive() !== 'granted' && !fakeScreen(screen)) await forgetPermission('ScreenCapture', 'screen');
    const answer = await askStreamer(paths(), '--request', PATIENCE);
    // No answer within the two minutes also opens the pane, but only a real answer is stored.
    if (answer !== 'granted') openPane('ScreenCapture');
    if (answer) status.setScreenLive(answer);
    return status.status();
  }

  async function request(): Promise<void> {
    if (isMac && !isGranted('accessibility')) await forgetPermission('Accessibility', 'computer');
    if (isMac && !isGranted('screenRecording')) await forgetPermission('ScreenCapture', 'computer');
    await host.freshRun(['permissions', '--request'], PATIENCE);
  }

  return async (kind: DesktopPermission): Promise<DesktopStatus> => {
    if (kind === 'screen-live') return askForPicture();
    if (kind === 'request') {
      if (!paths().bin) return status.status();
      await request();
    } else if (isMac) {
      if (kind === 'reveal') await revealBundle(paths());
      const next = isGranted('accessibility') ? 'ScreenCapture' : 'Accessibility';
      // With accessibility granted and recording not, settings opens ScreenCapture; in other cases
      // it opens Accessibility.
      const isRecordingLeft = isGranted('accessibility') && !isGranted('screenRecording');
      if (kind === 'reveal') openPane(next);
      else openPane(kind === 'screen' || (kind === 'settings' && isRecordingLeft) ? 'ScreenCapture' : 'Accessibility');
    }
    const now = await status.status();
    // A resident host goes on reporting what it saw at its start.
    if (now.permissions?.accessibility === 'granted' && now.permissions.screenRecording === 'granted')
      await host.restartHost();
    return now;
  };
}
