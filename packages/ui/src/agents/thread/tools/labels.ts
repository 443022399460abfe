/*
 * Turns tool calls and their timings into the short texts that the thread shows. The kind that
 * `actionKindOf` finds for a call's name picks the wording; a name with no wording of its own
 * falls back to `toolLabel`. A call has one text while it runs and another when done, and a row of
 * calls gets a text with a count, or with the file's name where all calls share one file. The
 * texts are made anew on each call, and no state is kept here.
 */
import type { RunMetrics } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { shortUrl } from '@lumivane/core/text';
import type { ToolCall, ToolTiming } from '../../chat/index.ts';
import { fmtDuration } from '../numbers.ts';
import { shortPath } from '../paths.ts';
import { type ActionKind, actionKindOf, createsFile, isOutsideTool, NOTE_LABELS, toolLabel } from './kinds.ts';

/**
 * Counts whole characters, not UTF-16 units. A character takes at most two units, so `2 * most +
 * 1` units hold at least `most + 1` characters: enough to tell that a text is too long without
 * splitting all of a huge one. The ellipsis counts too: with `most` 4, "abcdef" becomes "abc…".
 */
export function cutText(text: string, most: number): string {
  const characters = [...text.slice(0, 2 * most + 1)];
  return characters.length > most ? `${characters.slice(0, most - 1).join('')}…` : text;
}

/**
 * Falls back to the whole address where `shortUrl` gives an empty result, so that a chip is not
 * left blank.
 */
const shownUrl = (url: string): string => shortUrl(url) || url;

/** A call's detail as its chip shows it. */
export function shownDetail({ name, detail = '' }: ToolCall): string {
  const kind = actionKindOf(name);
  if (kind === 'read' || kind === 'write' || kind === 'edit' || kind === 'list') return shortPath(detail);
  return kind === 'fetch' ? shownUrl(detail) : detail;
}

/**
 * Without a detail each kind has a general wording, so no label ends in an empty placeholder.
 * `image_gen` is told by its name, before the kind is looked at.
 */
export function toolRunningLabel(call: ToolCall): string {
  const { name, detail = '', sub, wf } = call;
  const shown = shownDetail(call);
  if (name === 'image_gen') return tx('正在生成图片');
  switch (actionKindOf(name)) {
    case 'search':
      return detail ? tx('正在搜索网页：{q}', { q: detail }) : tx('正在搜索网页');
    case 'fetch':
      return detail ? tx('正在读取网页 {u}', { u: shown }) : tx('正在读取网页');
    case 'read':
      return detail ? tx('正在读取 {f}', { f: shown }) : tx('正在读取文件');
    case 'write':
      if (createsFile(call)) return detail ? tx('正在创建 {f}', { f: shown }) : tx('正在创建文件');
      return detail ? tx('正在写入 {f}', { f: shown }) : tx('正在写入文件');
    case 'edit':
      return detail ? tx('正在修改 {f}', { f: shown }) : tx('正在修改文件');
    case 'run':
      return detail ? tx('正在运行 {c}', { c: cutText(detail, 80) }) : tx('正在运行命令');
    case 'find':
      return detail ? tx('正在查找 {p}', { p: detail }) : tx('正在查找');
    case 'list':
      return detail ? tx('正在查看 {p}', { p: shown }) : tx('正在查看目录');
    case 'agent': {
      const own = detail ? tx('子 agent：{t}', { t: cutText(detail, 40) }) : tx('子 agent');
      // The label goes down into the sub-agent's latest step that still runs, and by recursion
      // into that step's own sub-agent. With no running step, only the task is named.
      const step = sub?.tools.findLast(({ status }) => status === 'run');
      return step ? `${own} · ${toolRunningLabel(step)}` : own;
    }
    case 'workflow':
      return `Ruzov Azir${tx('：')}${wf?.phase ? `${wf.title} · ${wf.phase}` : detail}`;
    case 'todo':
      return tx('正在更新待办');
    case 'compact':
      return tx('正在压缩上下文');
    case 'page':
      return tx('正在阅读原文');
    case 'note':
      // The first of the two texts is for a running call, the second, which `DONE` takes, for a
      // finished one.
      return NOTE_LABELS.get(name)?.()[0] ?? toolLabel(name);
    default:
      // An outside tool's detail is left out; other tools of no known kind show up to 80
      // characters of it.
      if (isOutsideTool(name)) return tx('正在调用 {t}', { t: toolLabel(name) });
      return detail ? `${toolLabel(name)} ${cutText(detail, 80)}` : toolLabel(name);
  }
}

/**
 * Functions rather than ready texts, because some wordings depend on the call and `tx` should run
 * when the label is wanted. A missing kind, or an `undefined` result, makes `toolDoneLabel` use
 * the tool's name.
 */
const DONE: Partial<Record<ActionKind, (call: ToolCall) => string | undefined>> = {
  search: () => tx('已搜索网页'),
  fetch: () => tx('已读取网页'),
  read: () => tx('已读取'),
  write: (call) => (createsFile(call) ? tx('已创建') : tx('已写入')),
  edit: () => tx('已修改'),
  run: () => tx('已运行'),
  find: () => tx('已查找'),
  list: () => tx('已查看'),
  todo: () => tx('已更新待办'),
  // Where nothing was left out there are no numbers to tell.
  compact: ({ name, detail }) => (detail || name === 'context_compress' ? tx('已压缩上下文') : undefined),
  page: () => tx('已阅读原文'),
  note: ({ name }) => NOTE_LABELS.get(name)?.()[1],
};

/** A verb only: the chip shows the detail beside it. */
export function toolDoneLabel(call: ToolCall): string {
  const kind = actionKindOf(call.name);
  const name = toolLabel(call.name);
  // Comes before the lookup by kind, so that a withheld draft does not read as work that was done.
  if (call.withheld === 'draft') return tx('存成草稿：{what}', { what: name });
  return (kind && DONE[kind]?.(call)) ?? (isOutsideTool(call.name) ? tx('已调用 {t}', { t: name }) : name);
}

/** What became of a call that was not carried out to its end; nothing for all others. */
export function toolFate({ status, withheld, kvr }: ToolCall, waiting: boolean): string | undefined {
  // The order matters: waiting hides every other state, and a refused call is told as not done
  // even when its status is `err`. A failed call with an exit code gets no text.
  if (waiting) return tx('等你回答');
  if (withheld === 'refused') return tx('没有做');
  return status === 'err' && kvr?.exit === undefined ? tx('出错') : undefined;
}

/** The label of a row of calls of one kind; `short` leaves a search's words out. */
export function toolGroupLabel(kind: ActionKind | undefined, calls: ToolCall[], short = false): string {
  // The row must hold at least one call: several cases hand `first` on to `toolDoneLabel`.
  const first = calls[0]!;
  const count = { n: calls.length };
  const single = calls.length === 1 && first.detail ? shownDetail(first) : '';
  // Several changes of one file are still one file.
  const files = { n: new Set(calls.map((call) => call.detail || call)).size };
  // The set above counts a call without a detail as a file of its own. Two edits of `src/a.ts`
  // give one file and its name; one of them beside a call without a detail gives two files and no
  // name.
  const file = files.n === 1 && first.detail ? shownDetail(first) : '';
  switch (kind) {
    case 'search':
      if (!single) return tx('已搜索 {n} 次网页', count);
      return short ? tx('已搜索网页') : tx('已搜索网页：{q}', { q: single });
    case 'fetch':
      return single ? tx('已读取网页 {u}', { u: single }) : tx('已读取 {n} 个网页', count);
    case 'read':
      return file ? tx('已读取 {f}', { f: file }) : tx('已读取 {n} 个文件', files);
    case 'write':
      // One call that did not create its file is enough to make the whole row say written instead
      // of created.
      if (calls.every(createsFile)) return file ? tx('已创建 {f}', { f: file }) : tx('已创建 {n} 个文件', files);
      return file ? tx('已写入 {f}', { f: file }) : tx('已写入 {n} 个文件', files);
    case 'edit':
      return file ? tx('已修改 {f}', { f: file }) : tx('已修改 {n} 个文件', files);
    case 'run':
      return count.n === 1 ? tx('已运行 1 个命令') : tx('已运行 {n} 个命令', count);
    case 'find':
      return count.n === 1 ? tx('已查找 1 次') : tx('已查找 {n} 次', count);
    case 'list':
      return count.n === 1 ? tx('已查看 1 个目录') : tx('已查看 {n} 个目录', count);
    case 'agent':
      return tx('已派出 {n} 个子 agent', count);
    case 'workflow':
      return count.n === 1 ? `Ruzov Azir${tx('：')}${cutText(single, 40)}` : tx('已运行 {n} 个 Ruzov Azir', count);
    case 'todo':
    case 'compact':
      return toolDoneLabel(first);
    case 'browser':
      return tx('已操作浏览器 {n} 步', count);
    case 'phone':
      return tx('已操作手机 {n} 步', count);
    case 'desktop':
      return tx('已操作应用 {n} 步', count);
    case 'music':
      return count.n === 1 ? toolDoneLabel(first) : tx('已处理歌曲 {n} 步', count);
    default:
      return count.n === 1 ? toolDoneLabel(first) : tx('{label} {n} 次', { label: toolDoneLabel(first), ...count });
  }
}

const WORTH_SHOWING_MS = 100;
const time = (ms: number) => ({ t: fmtDuration(ms) });
/**
 * Drops only `false`, so each condition in the lists below has to be a real boolean: a bare 0
 * would not be removed.
 */
const present = (parts: (string | false)[]): string[] => parts.filter((part) => part !== false);

export function toolTimingParts({ model, tool, user = 0, ui = 0, ttft }: ToolTiming): string[] {
  // The total appears only when at least two of these spans are above zero; with one it would
  // repeat that part. Time waiting for the interface is not in the sum: model 1000, tool 500 and
  // ui 200 give a total of 1.5 seconds.
  const spans = [model ?? 0, tool ?? 0, user].filter((ms) => ms > 0);
  return present([
    spans.length > 1 && tx('共 {t}', time(spans.reduce((sum, ms) => sum + ms))),
    typeof model === 'number' &&
      tx('模型 {t}', time(model)) + (typeof ttft === 'number' ? tx('（首字 {t}）', time(ttft)) : ''),
    typeof tool === 'number' && tx('工具 {t}', time(tool)),
    ui >= 100 && tx('等界面 {t}', time(ui)),
    user > 0 && tx('等你 {t}', time(user)),
  ]);
}

export function turnTimingParts(metrics: RunMetrics): string[] {
  const { modelMs, userMs, uiWaitMs, otherMs, callsNoTiming, hitRate } = metrics;
  // Waiting for the user has its own part, so it is taken out of the tool time: 5000 with 2000 of
  // waiting shows 3000. The floor keeps the result from going below zero.
  const toolMs = Math.max(0, metrics.toolMs - userMs);
  // The model time is marked as a lower bound when some calls came without timing. A `hitRate` of
  // 0.876 shows as 88%, and a rate of 0 is still shown.
  return present([
    modelMs >= WORTH_SHOWING_MS && tx('模型 {t}', { t: `${callsNoTiming > 0 ? '≥ ' : ''}${fmtDuration(modelMs)}` }),
    toolMs >= WORTH_SHOWING_MS && tx('工具 {t}', time(toolMs)),
    uiWaitMs >= 100 && tx('等界面 {t}', time(uiWaitMs)),
    userMs >= WORTH_SHOWING_MS && tx('等你 {t}', time(userMs)),
    otherMs >= WORTH_SHOWING_MS && tx('其他 {t}', time(otherMs)),
    typeof hitRate === 'number' && tx('缓存 {p}%', { p: Math.round(hitRate * 100) }),
  ]);
}
