// How much room a hub conversation has left, and what stands in its way.
import type { CatalogShell, KvLimit, PrivacyKind, ShellId, ShellInfo, TaskFields } from '@lumivane/core/channels';
import { percentText, tx } from '@lumivane/core/i18n';
import { WINDOW_NAME, WINDOW_ORDER, waitText } from '@lumivane/core/usage-windows';
import type { ChatMessage } from '../chat/index.ts';
import { stateMark } from '../hub/index.ts';
import { compactNumber } from '../thread/index.ts';

export type Tone = 'ok' | 'warn' | 'rejected';

export interface QuotaWindow {
  window: string;
  label: string;
  /**
   * Rounded percent, not capped at 100. Absent when the limit came without `used`, which is not
   * the same as 0.
   */
  pct?: number;
  /**
   * The status that came with the limit wins; only without one is it worked out from `used`.
   */
  state: Tone;
  reset?: string;
  resetsAt?: number;
}

/**
 * Both bounds are inclusive and the upper one is tested first: with 0.9 and 1, a share of 0.89 is
 * `ok`, 0.9 is `warn` and 1 is `rejected`.
 */
const toneOf = (share: number, warnFrom: number, fullFrom: number): Tone =>
  share >= fullFrom ? 'rejected' : share >= warnFrom ? 'warn' : 'ok';

/** `w90` is a window of 90 minutes. */
const windowLabel = (window: string): string =>
  WINDOW_NAME.get(window)?.() ?? waitText(Number(/^w(\d+)$/.exec(window)?.[1]) * 60_000, 0) ?? window;

/** A window whose reset has come says nothing of now. */
export function quotaWindows(limits: readonly KvLimit[], now: number): QuotaWindow[] {
  // A limit without a reset time is kept, as nothing tells that it is over. One that resets
  // exactly at `now` is dropped.
  const current = limits.filter(({ resetsAt }) => !resetsAt || resetsAt > now);
  // Asked of the current limits only: once `seven_day` itself has expired,
  // `seven_day_overage_included` is no longer hidden behind it.
  const hasWeek = current.some(({ window }) => window === 'seven_day');
  // Windows that `WINDOW_ORDER` doesn't know share the last rank, and the stable sort leaves them
  // in the order they came in.
  const rank = ({ window }: KvLimit) =>
    WINDOW_ORDER.includes(window) ? WINDOW_ORDER.indexOf(window) : WINDOW_ORDER.length;
  // `filter` has made a new array, so the sort doesn't reorder the caller's `limits`. A limit with
  // neither `status` nor `used` counts as a share of 0 and comes out `ok`.
  return current
    .filter(({ window }) => !hasWeek || window !== 'seven_day_overage_included')
    .sort((a, b) => rank(a) - rank(b))
    .map(({ window, used, status, resetsAt }) => ({
      window,
      label: windowLabel(window),
      pct: used === undefined ? undefined : Math.round(used * 100),
      state: status ?? toneOf(used ?? 0, 0.9, 1),
      ...(resetsAt && { reset: waitText(resetsAt, now), resetsAt }),
    }));
}

/** The rings show the exhausted window that resets last, or else the fullest. */
export function usageRingModel(
  context: { used: number; win?: number } | undefined,
  windows: QuotaWindow[],
  now: number,
) {
  if (!context && windows.length === 0) return null;
  // The 1000 lifts a rejected window above ordinary percentages: one without a reset time weighs
  // 1000, an open one at 95% weighs 95. Among rejected windows the later reset weighs more.
  const weight = ({ state, resetsAt = 0, pct = 0 }: QuotaWindow) => (state === 'rejected' ? 1000 + resetsAt : pct);
  const [chosen] = windows.toSorted((a, b) => weight(b) - weight(a));
  const exhausted = chosen?.state === 'rejected';
  // A rejected window may lack a percentage and then counts as 100. Any other without one leaves
  // `quota` undefined, so that no number is made up.
  const quota = chosen?.pct ?? (exhausted ? 100 : undefined);
  // An unknown or zero `win` gives no share, which also avoids dividing by zero; `main` then shows
  // the plain count. With 150 used of 200 it is 0.75, shown as 75% and still `ok`, as the warning
  // starts at 0.8.
  const ctx = context?.win ? Math.min(1, context.used / context.win) : undefined;
  const p = ctx === undefined ? undefined : Math.round(ctx * 100);
  const used = compactNumber(context?.used ?? 0);
  const limTone = chosen?.state ?? 'ok';
  const quotaText = quota === undefined ? undefined : percentText(quota);
  // The context has the main text whenever there is one, and the quota takes that place only
  // without it. Beside a context the quota is spelled out only at `warn`; once exhausted, `wait`
  // tells the time left instead.
  return {
    ctx,
    ctxTone: toneOf(ctx ?? 0, 0.8, 0.95),
    lim: chosen && Math.min(1, (chosen.pct ?? 0) / 100),
    limTone,
    main: context ? (p === undefined ? used : percentText(p)) : (quotaText ?? '—'),
    second: context && limTone === 'warn' ? quotaText : undefined,
    wait: exhausted ? waitText(chosen.resetsAt, now) : undefined,
    label: [
      context && (p === undefined ? tx('上下文 {used}', { used }) : tx('上下文 {p}%', { p })),
      chosen?.pct !== undefined && tx('额度已用 {p}%', { p: chosen.pct }),
      exhausted && tx('已用尽'),
    ]
      .filter(Boolean)
      .join(' · '),
  };
}

/** All reminders of a shell share one id, so the latest replaces the one before. */
export function quotaReminderTask(
  shell: ShellId,
  name: string,
  at: number,
  project?: string,
  chat?: string,
  now = Date.now(),
): TaskFields | null {
  // A reset that has already come leaves nothing to wait for.
  if (at <= now) return null;
  return {
    id: `kvr-remind-${shell}`,
    name: tx('{name} 额度重置提醒', { name }),
    prompt: tx('{name} 的额度重置了，可以继续了', { name }),
    spec: { kind: 'once', at },
    ...{ project, chat, mode: 'thread', remind: true, enabled: true },
  };
}

export type Remedy = 'redetect' | 'settings' | 'login_terminal' | 'copy_login' | 'continue' | 'remind';

export interface StatusPill {
  kind: string;
  text: string;
  /**
   * May be empty: the pill then only tells what is the matter.
   */
  actions: Remedy[];
  /** Names the occasion. */
  key: string;
  command?: string;
  resetsAt?: number;
}

/**
 * A detected shell that isn't `ok` comes before everything else, even during a running turn. An
 * error gives a pill only when it has a text and a kind other than `other`, and no turn is
 * running.
 */
export function statusPillOf(
  detected: { shell: CatalogShell; info: ShellInfo } | undefined,
  { error: text, errInfo = {} }: Pick<ChatMessage, 'error' | 'errInfo'>,
  { running, terminal, reminders }: Record<'running' | 'terminal' | 'reminders', boolean>,
  now = Date.now(),
): StatusPill | null {
  if (detected && detected.info.state !== 'ok') {
    const { shell, info } = detected;
    const text = `${shell.name} · ${stateMark(shell, info).text}`;
    // The state is part of the key, so a change from one bad state to another counts as a new
    // occasion.
    return { kind: 'unavailable', text, actions: ['redetect', 'settings'], key: `u:${shell.id}:${info.state}` };
  }
  const { kind = 'other', action, resetsAt, at } = errInfo;
  if (!text || running || kind === 'other') return null;
  // The answer tells what went wrong. This only offers a way on.
  const titles: Partial<Record<typeof kind, string>> = {
    ...{ auth: tx('需要登录'), version: tx('这个版本不能用') },
    ...{ crash: tx('外壳意外退出'), usage_limit: tx('额度用完了') },
    ...{ context_full: tx('上下文满了'), overloaded: tx('服务太忙') },
  };
  // Callers pass `false` for a remedy whose condition fails, and it is filtered out here. `at` in
  // the key tells two errors of the same kind apart.
  const pill = (...actions: (Remedy | false)[]) => ({
    kind,
    text: titles[kind] ?? text,
    key: `e:${at}:${kind}`,
    actions: actions.filter((each) => each !== false),
  });
  switch (kind) {
    case 'auth': {
      // Without a login command both login remedies fall away and `redetect` is left. With one,
      // `copy_login` is offered in any case, but `login_terminal` only where there is a terminal.
      const command = action?.type === 'login' ? action.command : undefined;
      return { ...pill(!!command && terminal && 'login_terminal', !!command && 'copy_login', 'redetect'), command };
    }
    case 'version':
      // An error whose action already points to the settings gets only `settings`.
      return pill(action?.type !== 'settings' && 'redetect', 'settings');
    case 'crash':
      return pill('redetect');
    case 'usage_limit':
      // Once the reset has come, `continue` is offered; before that `remind`, and only if
      // reminders are possible. Without a reset time there is no action at all.
      return { ...pill(!!resetsAt && (resetsAt <= now ? 'continue' : reminders && 'remind')), resetsAt };
    default:
      return pill();
  }
}

/**
 * These kinds share one label, so `cardWarnings`, which removes duplicate labels, names them once
 * however many were found.
 */
const SECRETS = ['private_key', 'wif', 'xprv', 'eth_key', 'mnemonic', 'api_key', 'env_secret'];

export function privacyKindLabel(kind: PrivacyKind): string {
  const labels: Partial<Record<PrivacyKind, string>> = {
    ...{ secret_file: tx('密钥文件'), id_card: tx('身份证'), bank_card: tx('银行卡') },
    ...{ phone: tx('手机号'), email: tx('邮箱') },
  };
  return SECRETS.includes(kind) ? tx('密钥') : (labels[kind] ?? tx('敏感内容'));
}
