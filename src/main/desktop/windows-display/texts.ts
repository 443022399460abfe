/*
 * Words errors and the reasons why the work screen did not open, once for the person at the
 * settings and once for the model. Each reason leads to a function in a table, which builds its
 * sentence when called and may put in a detail. The person's table has gaps, filled by a general
 * sentence, while the compiler makes the model's table cover every reason but `no_match`.
 */
import type { Rect } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';

const LONGEST = 300;

/** What went wrong, on one line. */
export function errText(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error);
  // Whitespace is collapsed before the cut, so the limit counts what is shown: `a\r\n  b` becomes
  // `a b`.
  return text.replace(/\s+/g, ' ').trim().slice(0, LONGEST);
}

/**
 * A display left of the main one has a negative x, as in `1920×1080 @ (-1920, 0)`.
 */
export const rectText = ({ x, y, width, height }: Rect): string => `${width}×${height} @ (${x}, ${y})`;

/**
 * A reason added here fails to compile until `MODEL` has a text for it. `PERSON` gives no such
 * warning and falls back to its general sentence.
 */
export type WinOpenReason =
  | 'platform'
  /** The layout of the displays can't be read. */
  | 'layout'
  | 'missing'
  | 'off'
  | 'old'
  | 'not_answering'
  | 'rejected'
  /** The driver has no display. */
  | 'none'
  | 'detached'
  | 'mirrored'
  /** The program that operates others doesn't list it. */
  | 'no_match';

export const oldDriverText = (): string =>
  tx('装着旧版的虚拟屏驱动：要换新版，先在设备管理器里卸载它，再点「安装虚拟屏驱动」');
export const offText = (): string => tx('虚拟屏驱动装了但没在运行，点「安装虚拟屏驱动」重新启用');

/**
 * Looked up with any string, so `openReasonText` asks for own keys only: a reason such as
 * `toString` would otherwise find the inherited method. `platform` has no entry and gets the
 * general sentence with its detail.
 */
const PERSON: Partial<Record<WinOpenReason, (e: string) => string>> = {
  missing: () => tx('还没装虚拟屏驱动：点「安装虚拟屏驱动」'),
  off: offText,
  old: oldDriverText,
  // Leaves out the detail, which the model's text for the same reason does show.
  not_answering: () => tx('虚拟屏驱动没有回应：点「安装虚拟屏驱动」重装，或者重启电脑后再试'),
  rejected: () => tx('虚拟屏驱动没接受命令：重启电脑后再试'),
  none: () => tx('虚拟屏没有接到桌面上：到 Windows 设置 › 系统 › 屏幕，选中它、设成「扩展这些显示器」'),
  detached: () => tx('虚拟屏没有接到桌面上：到 Windows 设置 › 系统 › 屏幕，选中它、设成「扩展这些显示器」'),
  mirrored: () => tx('虚拟屏现在在复制别的屏幕：到 Windows 设置 › 系统 › 屏幕，把多显示器设成「扩展这些显示器」'),
  layout: (e) => tx('读不到 Windows 的屏幕排列：{e}', { e }),
  no_match: (e) => tx('电脑操作组件找不到这块虚拟屏，重启电脑后再试（{e}）', { e }),
};

/** Why the work screen did not open, for the person at the settings. */
export const openReasonText = (reason: string, detail = ''): string =>
  Object.hasOwn(PERSON, reason) ? PERSON[reason as WinOpenReason]!(detail) : tx('开不了工作屏：{e}', { e: detail });

/**
 * Serves both `none` and `detached`, since the user has to take the same step in either case.
 */
const notOnDesktop = () =>
  mt(
    '虚拟屏驱动在运行，但虚拟屏没有接到桌面上：请用户到 Windows 设置 › 系统 › 屏幕，选中它、设成「扩展这些显示器」',
    'The virtual display driver is running, but its display is not part of the desktop: ask the user to select it in Windows Settings › System › Display and choose "Extend these displays"',
  );

/**
 * Only `layout`, `not_answering` and `rejected` use the detail; the others ignore what they are
 * given.
 */
const MODEL: Record<Exclude<WinOpenReason, 'no_match'>, (e: string) => string> = {
  platform: () => mt('Windows 工作屏只能在 Windows 上开', 'The Windows work screen can only be opened on Windows'),
  // The detail is added after the language is chosen, so it reads the same in both.
  layout: (e) => mt('读不到屏幕排列：', 'Could not read the display layout: ') + e,
  missing: () =>
    mt(
      '还没装虚拟屏驱动：请用户在 设置 › 电脑操作 里点「安装虚拟屏驱动」',
      'The virtual display driver is not installed: ask the user to click "Install virtual display driver" in Settings › Computer Control',
    ),
  old: () =>
    mt(
      '装着旧版的虚拟屏驱动：请用户先在设备管理器里卸载它，再在 设置 › 电脑操作 里点「安装虚拟屏驱动」',
      'An old version of the virtual display driver is installed: ask the user to uninstall it in Device Manager first, then click "Install virtual display driver" in Settings › Computer Control',
    ),
  off: () =>
    mt(
      '虚拟屏驱动装了但没在运行：请用户在 设置 › 电脑操作 里点「安装虚拟屏驱动」重新启用',
      'The virtual display driver is installed but not running: ask the user to click "Install virtual display driver" in Settings › Computer Control to enable it again',
    ),
  // A detail means that the driver's state could not be read either, so that text doesn't claim
  // that the driver is running. With an empty detail it does, and suggests reinstalling or
  // restarting.
  not_answering: (e) =>
    e
      ? mt(
          `虚拟屏驱动没有回应，也查不到它的状态（${e}）`,
          `The virtual display driver did not answer and its state could not be read (${e})`,
        )
      : mt(
          '虚拟屏驱动在运行，但没有回应：请用户在 设置 › 电脑操作 里点「安装虚拟屏驱动」重装，或者重启电脑后再试',
          'The virtual display driver is running but does not answer: ask the user to click "Install virtual display driver" in Settings › Computer Control to reinstall it, or to restart the computer and try again',
        ),
  rejected: (e) => mt(`虚拟屏驱动没接受命令（${e}）`, `The virtual display driver did not take the command (${e})`),
  none: notOnDesktop,
  detached: notOnDesktop,
  mirrored: () =>
    mt(
      '虚拟屏现在在复制别的屏幕：请用户到 Windows 设置 › 系统 › 屏幕，把多显示器设成「扩展这些显示器」',
      'The virtual display is mirroring another screen: ask the user to set multiple displays to "Extend these displays" in Windows Settings › System › Display',
    ),
};

/** The same for the model, which can only ask its user. */
export const modelReasonText = (reason: keyof typeof MODEL, detail = ''): string => MODEL[reason](detail);
