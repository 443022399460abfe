/*
 * Builds the answers that phone tools hand back and the errors they share. `showScreen` checks a
 * reading for blocked apps, turns it into text and passes it to `resultOf`, which puts the parts
 * in order and decides whether the picture goes along.
 */
import { mt } from '@lumivane/core/i18n';
import { appBlocked } from '../../desktop/index.ts';
import type { PhoneCall, PhoneToolResult } from '../call.ts';
import type { PhoneSnap } from '../native.ts';

export const MAX_WIDTH = 720;

export const textArg = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

export const noApp = (): Error =>
  new Error(
    mt(
      '后台屏上没有 App：先用 phone_launch 打开一个',
      'No app is on the background screen: open one with phone_launch',
    ),
  );

const pictureNote = (canSee: boolean) =>
  canSee
    ? mt(
        '（附上了截图。按位置操作时，坐标左上角是 0,0，右下角是 999,999）',
        '(A screenshot is attached. To act by position, the top left is 0,0 and the bottom right 999,999)',
      )
    : mt(
        '（截了图，但你看不了图：用 phone_look 问）',
        '(A screenshot was taken, but you cannot see images: ask phone_look)',
      );

/** Words, then the screen's text, and its picture for a model that can see it. `after` stands last. */
export function resultOf(
  { options, timing }: PhoneCall,
  parts: { head?: string; screen?: string; after?: string },
  jpeg?: string,
): PhoneToolResult {
  const canSee = options.canSee();
  const screen = [parts.screen, jpeg && pictureNote(canSee)].filter(Boolean).join('\n');
  // Empty parts drop out before the join, so a missing head or screen leaves no blank lines
  // behind.
  const text = [parts.head, screen, parts.after].filter(Boolean).join('\n\n');
  // A model that cannot see images gets the note about phone_look but no image data. `timing.img`
  // is set below this return, so it marks only results that really carry a picture.
  if (!jpeg || !canSee) return { content: [{ type: 'text', text }], details: undefined };
  timing.img = 1;
  return {
    content: [
      { type: 'text', text },
      { type: 'image', mimeType: 'image/jpeg', data: jpeg },
    ],
    details: undefined,
  };
}

/** Programs that keep passwords and codes are no agent's business, nor is this very application. */
export function refuseBlocked(call: PhoneCall, pkg?: string | null): void {
  const reason = pkg ? appBlocked(call.appName(pkg), pkg) : undefined;
  if (reason) throw new Error(reason);
}

export function showScreen(call: PhoneCall, snap: PhoneSnap, parts: { head?: string; after?: string } = {}) {
  // Has to come first: past this point the text and picture of the app go into the result.
  refuseBlocked(call, snap.app);
  return resultOf(call, { ...parts, screen: call.screenText(snap) }, snap.jpeg);
}
