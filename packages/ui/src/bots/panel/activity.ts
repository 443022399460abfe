/*
 * Turns the audit record into rows and short texts. groupActivity gathers the events of a run into
 * one row, with the events of each call together; callTarget and callFate then describe such a
 * call, and activityLabel puts a single event into words. Event fields are loosely typed, so many
 * pass through textOf or a check before they are shown. Except for callTarget and
 * libraryPathLabel, which name things with the help of the vault, the functions need nothing but
 * the events.
 */
import type { AuditEvent } from '@lumivane/ai/bots/ports';
import type { PermAction } from '@lumivane/ai/guard';
import { cardKey, textOf } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Vault } from '@lumivane/core/library';

/**
 * An undefined runId marks a row that holds a single event; otherwise the row is a whole run.
 */
export type ActivityRow =
  | { runId: string; at: number; trigger: string; calls: AuditEvent[][]; rewinds: AuditEvent[] }
  | { runId?: undefined; event: AuditEvent };

type ActionTarget = NonNullable<PermAction['target']>;

/** The calls of each run together, where the newest of them stands. */
export function groupActivity(events: readonly AuditEvent[]): ActivityRow[] {
  // Runs with at least one call. A rewind joins its run only if that run is in here, and otherwise
  // keeps a row of its own.
  const withCalls = new Set(events.flatMap(({ k, runId }) => (k === 'call' && runId ? [runId] : [])));
  // Collected ahead of the loop, because a rewind may stand before the first call of its run. The
  // filter lets no missing runId through, which makes the assertion hold.
  const rewinds = Map.groupBy(
    events.filter(({ k, runId }) => k === 'rewind' && withCalls.has(runId ?? '')),
    ({ runId }) => runId!,
  );
  const runs = new Map<string, Extract<ActivityRow, { calls: unknown }>>();
  const rows: ActivityRow[] = [];
  // Given a rewind of r1, the outcome of call c1 in r1, a config event and the check of c1, the
  // result is two rows: r1 with one call of two events and one rewind, then the config event.
  for (const event of events) {
    const { k, runId, at } = event;
    if (k !== 'call' || !runId) {
      if (k !== 'rewind' || !runId || !withCalls.has(runId)) rows.push({ event });
      continue;
    }
    // The row is added at the run's first call in the list and takes its time and trigger from
    // there. Later calls join it without moving it.
    let run = runs.get(runId);
    if (!run) {
      run = { runId, at, trigger: textOf(event.trigger), calls: [], rewinds: rewinds.get(runId) ?? [] };
      runs.set(runId, run);
      rows.push(run);
    }
    const call = run.calls.find(([first]) => first?.callId === event.callId);
    if (call) call.push(event);
    else run.calls.push([event]);
  }
  return rows;
}

const MOST_NAMES = 4;

/** Whom or what a call was about, in a few words: the things in the library that it changed, else what it named. */
export function callTarget(call: readonly AuditEvent[], vault: Vault | null): string {
  // If only a .set.json was touched, no names remain and the text falls back to the target below.
  // The Set merges paths with the same label, so the count of further places is one of labels, not
  // files.
  const outcome = call.find(({ touched }) => Array.isArray(touched));
  if (outcome) {
    const paths = outcome.touched as string[];
    const names = [
      ...new Set(paths.filter((path) => !path.endsWith('/.set.json')).map((path) => libraryPathLabel(vault, path))),
    ];
    const rest = Math.max(0, names.length - MOST_NAMES);
    const shown = names.slice(0, MOST_NAMES).join(tx('、'));
    if (names.length > 0) return rest > 0 ? tx('{names}，还有 {n} 处', { names: shown, n: rest }) : shown;
  }
  const { command, path, host, url, app, setName, set, mcp } = (call.find(({ target }) => target)?.target ??
    {}) as ActionTarget;
  // The first field that is present wins, from the command down to the server and tool.
  const place = command ?? path ?? host ?? url ?? app ?? setName ?? set ?? (mcp && `${mcp.server} · ${mcp.tool}`);
  const subject = textOf(call.find((event) => event.subject)?.subject);
  return [place, subject].filter(Boolean).join(' · ');
}

/** What became of a call, unless it was simply done. */
export function callFate(call: readonly AuditEvent[], waits = false): string {
  if (waits) return tx('等你回答');
  // A refusal outranks whatever else the call holds, even an outcome.
  if (call.some(({ verdict }) => verdict === 'refuse' || verdict === 'deny')) return tx('没有允许');
  const outcome = call.find(({ phase }) => phase === 'outcome');
  if (!outcome && call.some(({ verdict }) => verdict === 'draft')) return tx('草稿');
  const isAsked = call.some(({ verdict }) => verdict === 'ask');
  // unsure is tested before ok, so an uncertain call is not reported as failed. A missing ok is
  // not a failure either.
  const failure = outcome?.unsure ? tx('结果不确定') : outcome?.ok === false && tx('出错');
  const end = outcome ? failure : isAsked && tx('没有做');
  // A call that was asked about and then done leaves only the first part; one done without a
  // question gives ''.
  return [isAsked && tx('问过你'), end].filter(Boolean).join(' · ');
}

const SEALS: Record<string, () => string> = {
  missing: () => tx('规则表不见了'),
  mac: () => tx('规则表被改过'),
  key: () => tx('规则表要重新确认'),
};

const ROUTINES: Record<string, () => string> = {
  create: () => tx('建了例行任务'),
  update: () => tx('改了例行任务'),
  remove: () => tx('删了例行任务'),
  disable: () => tx('停用了例行任务'),
};

function draftLabel({ op, server, tool, unsure }: AuditEvent): string {
  const what = `${textOf(server)} · ${textOf(tool)}`;
  // Doubt about the sending outranks the op. An op without a label gives an empty text.
  if (unsure) return tx('不确定草稿有没有发出去：{what}', { what });
  const labels: Record<string, () => string> = {
    created: () => tx('存成草稿：{what}', { what }),
    sending: () => tx('开始发草稿：{what}', { what }),
    sent: () => tx('发了草稿：{what}', { what }),
    failed: () => tx('草稿没发出去：{what}', { what }),
    discarded: () => tx('丢弃了草稿：{what}', { what }),
  };
  return labels[textOf(op)]?.() ?? '';
}

/** To whom a draft goes and about what. */
export function draftSubject({ k, recipients, subject }: AuditEvent): string {
  if (k !== 'draft') return '';
  return [Array.isArray(recipients) && recipients.join(', '), textOf(subject)].filter(Boolean).join(' · ');
}

/** What an entry of the record says; nothing for kinds that need no line. */
export function activityLabel(event: AuditEvent): string {
  const { k, op, before, after } = event;
  const textIn = (value: unknown) => textOf((value as { text?: unknown } | undefined)?.text);
  switch (k) {
    case 'rule':
      // A removed rule has no text in after, so the one from before is shown.
      return tx('改了规则：{t}', { t: textIn(after) || textIn(before) });
    case 'config':
      return tx('改了设置');
    case 'limits':
      return tx('改了限制');
    case 'claim':
      return tx('改到 {name} 上运行', { name: textOf((event.to as { name?: unknown } | undefined)?.name) });
    case 'routine':
      // An unknown op reads as a change to the routine.
      return (ROUTINES[textOf(op)] ?? ROUTINES.update!)();
    case 'stop-all':
      return tx('全部暂停了');
    case 'resume-all':
      return tx('全部恢复');
    case 'budget':
      return tx('用量到顶');
    case 'external-edit':
      return op === 'confirmed' ? tx('确认了在别处的改动') : tx('在别处改过');
    case 'rewind':
      // A missing or unreadable count becomes 0 instead of NaN.
      return tx('撤回了 {n} 处改动', { n: Number(event.restored) || 0 });
    case 'rules-seal':
      if (op === 'trusted') return tx('认可了现在的规则');
      return op === 'reset' ? tx('清掉了无需询问') : (SEALS[textOf(event.why)]?.() ?? '');
    case 'secret-fill': {
      const place = { host: textOf(event.host), field: textOf(event.field) };
      return event.ok ? tx('在 {host} 填好了「{field}」', place) : tx('在 {host} 没填进「{field}」', place);
    }
    case 'draft':
      return draftLabel(event);
    case 'safe-mode':
      return op === 'on' ? tx('进了安全模式') : tx('退出了安全模式');
    case 'quarantine':
      return tx('这一轮两次让 lumivane 崩溃，已停止');
    default:
      return '';
  }
}

/** A library path in words: the collection, and the card, map or file. */
export function libraryPathLabel(vault: Vault | null, path: string): string {
  // tea/sources/x/a.pdf gives set tea, folder sources, name x and one deeper part, and reads as
  // the collection's title with a.pdf.
  const [set = '', folder, name = '', ...deeper] = path.split('/');
  const title = vault?.sets.get(set)?.meta.name || set;
  if (!folder || folder === '.set.json') return title;
  // map.json stands before json so that m.map.json becomes m and not m.map.
  const key = cardKey({ set, id: name.replace(/\.(md|map\.json|json)$/, '') });
  let inner = path.slice(path.lastIndexOf('/') + 1);
  // Only files directly in cards or maps are looked up by title; without a title they get a
  // general word instead of their id.
  if (deeper.length === 0 && folder === 'cards') inner = vault?.known.card(key)?.title || tx('卡片');
  if (deeper.length === 0 && folder === 'maps') inner = vault?.map(key)?.title || tx('脑图');
  return `${title} · ${inner}`;
}
