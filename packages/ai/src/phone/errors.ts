import { mt, tx } from '@lumivane/core/i18n';
import { allowedBy, type CardAnswer } from '../guard/index.ts';
import { toUser } from './guards.ts';

/** Reaches the model as it is, and counts as nobody's failure. */
export class PassThrough extends Error {}

/** The phone's own words for what went wrong. */
export class PhoneFailure extends Error {}

export const cancelled = (): PassThrough => new PassThrough(mt('已停止', 'Stopped'));

/** What the user has decided on a card; their denial fails the call. */
export function decisionOf(answer: CardAnswer): ReturnType<typeof allowedBy> {
  try {
    return allowedBy(answer);
  } catch (denied) {
    throw new PassThrough((denied as Error).message);
  }
}

export const interjected = (): PassThrough =>
  new PassThrough(
    mt(
      '用户说了新的话，这一步没有做：先看用户说了什么。',
      'The user has said something new, so this was not done: see what they said first.',
    ),
  );

export const screensBusy = (): PassThrough =>
  new PassThrough(
    mt(
      '手机的后台屏一直被别的任务占着，等了 10 分钟没有等到。告诉用户，过一会儿再试。',
      "The phone's background screens have been in use by other tasks for 10 minutes. Tell the user, and try again later.",
    ),
  );

export const tooOldFor = (feature: string): Error =>
  new Error(
    mt(
      `手机上的 lumivane 版本太旧，不支持${feature}。更新手机上的 lumivane 就能用。`,
      `The lumivane app on the phone is too old for ${feature}. It works once the app is updated.`,
    ),
  );

export const tooOldAndroid = (): Error =>
  new Error(
    mt(
      '这台手机的安卓版本太旧（要安卓 11 以上），不能用手机操作。',
      'This phone runs an Android version that is too old (Android 11 or later is needed) for phone control.',
    ),
  );

/** What the user can do where the system lets nobody simulate taps. */
export function injectAdvice(maker = ''): string {
  if (/xiaomi|redmi|poco/i.test(maker))
    return tx('系统不让模拟点按：打开「USB调试（安全设置）」（要登录小米账号、插着 SIM 卡），然后重启一次手机');
  if (/oppo|realme|oneplus/i.test(maker)) return tx('系统不让模拟点按：打开「禁止权限监控」，没生效就重启一次手机');
  if (/meizu/i.test(maker)) return tx('系统不让模拟点按：关掉「Flyme 支付保护」，没生效就重启一次手机');
  return tx('系统不让模拟点按：在开发者选项里打开让 USB 调试能模拟点按的安全开关，没生效就重启一次手机');
}

const FAILURES: readonly [pattern: RegExp, text: (bot: boolean) => string][] = [
  [
    /accessibility service off/i,
    (bot) =>
      mt(
        `手机上 lumivane 的无障碍服务没开：${toUser(bot, '在手机的「设置 → 无障碍」里打开', '')}`,
        `The accessibility service of lumivane is off on the phone: ${toUser(bot, '', 'switch it on in the phone’s accessibility settings')}`,
      ),
  ],
  [
    /helper (?:not running|died)/i,
    (bot) =>
      mt(
        `手机上的后台助手没有运行：${toUser(bot, '在手机上打开 lumivane，到「手机操作」里重新连上', '')}`,
        `The background helper on the phone is not running: ${toUser(bot, '', 'open lumivane on the phone and connect it again under phone control')}`,
      ),
  ],
  [
    /screen[_ ](?:off|locked)/i,
    (bot) =>
      mt(
        `后台屏关着或锁着：${toUser(bot, '解锁一次手机', '')}，再试`,
        `The background screen is off or locked: ${toUser(bot, '', 'unlock the phone once')}, then try again`,
      ),
  ],
  [
    /device gone/i,
    () =>
      mt(
        '手机断开了，断开时在做的那一步可能做了，也可能没做：连上以后先看界面，别直接重做。告诉用户：在手机上打开 lumivane 就会重新连上',
        'The phone has disconnected, and what was under way may or may not have been done: look at the screen once it is back, and do not simply repeat it. Tell the user: opening lumivane on the phone connects it again',
      ),
  ],
  [
    /device timeout/i,
    () =>
      mt(
        '手机没有及时回答，这一步可能做了，也可能没做：先 phone_observe 看现在的界面，别直接重做',
        'The phone did not answer in time, and this may or may not have been done: look with phone_observe first, and do not simply repeat it',
      ),
  ],
  [
    /is not implemented|^not allowed$/i,
    () => mt('手机上的 lumivane 版本太旧，不支持这个操作', 'The lumivane app on the phone is too old for this'),
  ],
  [
    /stale element/i,
    () =>
      mt(
        '这个元素已经不在屏上了：看现在的界面，用上面的编号',
        'This element is no longer on the screen: look at the screen as it is now, and use its refs',
      ),
  ],
];

/** A phone's failure as the model reads it. */
export function phoneErrorText(
  error: unknown,
  { app, maker, bot = false }: { app?: string; maker?: string; bot?: boolean },
): Error {
  if (error instanceof PassThrough) return error;
  const message = error instanceof Error ? error.message : String(error);
  if (/^cancell?ed$/i.test(message)) return cancelled();
  if (/inject:denied|INJECT_EVENTS/.test(message)) return new Error(injectAdvice(maker));
  const known = FAILURES.find(([pattern]) => pattern.test(message))?.[1](bot);
  const reason = known ?? mt(`手机报错：${message.slice(0, 300)}`, `The phone reported: ${message.slice(0, 300)}`);
  return new Error(app ? mt(`「${app}」：${reason}`, `"${app}": ${reason}`) : reason);
}

/** Why the phone could not be made ready. From the second time on there is no use in trying again. */
export function notReadyText(reason: string, count: number, bot: boolean): Error {
  if (reason === 'helper:unsupported') return tooOldAndroid();
  const kind = reason.startsWith('a11y:') ? 'accessibility service off' : 'helper not running';
  const isKnown = /^(?:a11y|helper):/.test(reason);
  const { message } = phoneErrorText(new Error(isKnown ? kind : reason), { bot });
  const again = mt(
    `（已经连着 ${count} 次这样，别再试了，等用户弄好）`,
    ` (${count} times in a row: do not try again until the user has seen to it)`,
  );
  return new Error(message + (count > 1 ? again : ''));
}
