/*
 * Puts into words what happened to the work screen and its windows, each text in Chinese and in
 * English. The functions only build strings from what they are given.
 */
import { quoted } from '@lumivane/ai/desktop';
import type { ScreenDisplay } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import type { Moved } from '../ports.ts';

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

export const windowText = ({ id, title }: { id: string; title?: string }) => `${id} ${quoted(title ?? '')}`;
/**
 * An empty title gives way to the app's name here, while windowText replaces only a missing one
 * and shows an empty title as it is.
 */
export const movedText = ({ id, title, app }: Moved) => `${id} ${quoted(title || app)}`;

export const unsupported = () => mt('这台电脑上开不了工作屏', 'A work screen cannot be opened on this computer');

export function screenLine({ id, bounds: { x, y, width, height } }: ScreenDisplay): string {
  return mt(
    `工作屏 ${id}：${width}×${height}，左上角在 (${x}, ${y})`,
    `Work screen ${id}: ${width}×${height}, top-left corner at (${x}, ${y})`,
  );
}

/**
 * Failures win: as soon as one window was not put back, the text lists the failures and leaves out
 * how many succeeded.
 */
export function closedText(putBack: number, failed: readonly string[]): string {
  if (failed.length > 0)
    return mt(
      `工作屏关了；${failed.length} 个窗口没放回原位：\n${failed.join('\n')}`,
      `The work screen is closed; ${failed.length} windows were not put back:\n${failed.join('\n')}`,
    );
  const more = putBack > 0 ? mt(`，${putBack} 个窗口放回了原位`, `; ${putBack} windows were put back`) : '';
  return mt('工作屏关了', 'The work screen is closed') + more;
}

export function backText(done: readonly Moved[], failed: readonly string[]): string {
  const list = done.map(movedText).join(mt('、', ', '));
  const parts = [
    ...(done.length > 0 ? [mt(`放回了原位：${list}`, `Put back: ${list}`)] : []),
    ...(failed.length > 0 ? [[mt('没放成：', 'Not put back:'), ...failed].join('\n')] : []),
  ];
  // With nothing done and nothing failed the joined text is empty, and the last sentence takes its
  // place.
  return parts.join('\n') || mt('没有要放回的窗口', 'There are no windows to put back');
}
