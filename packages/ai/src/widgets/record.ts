import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import {
  checkShowWidgetArgs,
  checkWidgetSpec,
  jsonLength,
  MAX_FALLBACK,
  MAX_LOADING_LENGTH,
  MAX_LOADING_LINES,
  MAX_TITLE,
  type ShowWidgetArgs,
} from './check/spec.ts';
import { WIDGET_LIMITS, type WidgetSpec } from './language.ts';

/** What the chat keeps of one `show_widget` call. */
export interface WidgetRecord extends ShowWidgetArgs {
  v: 1;
  id: string;
  /** Why there is nothing to draw, one reason a line. */
  err?: string;
  /** The arguments are still being written. */
  partial?: boolean;
  /** What the user has set in it. */
  state?: unknown;
  /** Its last height in pixels. */
  h?: number;
}

/** FNV-1a, 64 bits. */
export function widgetIdOf(callId: string): string {
  let hash = 0xcbf29ce484222325n;
  for (let at = 0; at < callId.length; at++) {
    hash = BigInt.asUintN(64, (hash ^ BigInt(callId.charCodeAt(at))) * 0x100000001b3n);
  }
  return `w_${hash.toString(36)}`;
}

function headOf(callId: string, args: unknown): WidgetRecord {
  const { title, fallback } = isRecord(args) ? args : {};
  return {
    v: 1,
    id: widgetIdOf(callId),
    title: typeof title === 'string' ? title.trim().slice(0, MAX_TITLE) : '',
    fallback: typeof fallback === 'string' ? fallback.slice(0, MAX_FALLBACK) : '',
  };
}

export function widgetRecordOf(callId: string, args: unknown): WidgetRecord {
  const head = headOf(callId, args);
  const result = checkShowWidgetArgs(args);
  if (!result.ok) return { ...head, title: head.title || tx('组件'), err: result.errors.join('\n') };
  const { ok: _, counts: __, ...checked } = result;
  return { ...head, ...checked };
}

/** Deeper than any valid specification. */
const MAX_OPEN_CONTAINERS = 64;

/** Copies that each lack the last entry of one container on the last-written path, the innermost first. */
function cutsOf(container: object, depth = 1): object[] {
  const entries = Object.entries(container);
  const rebuilt = (list: typeof entries) =>
    Array.isArray(container) ? list.map(([, value]) => value) : Object.fromEntries(list);
  const [key = '', last] = entries.pop() ?? [];
  const inner = typeof last === 'object' && last !== null && depth < MAX_OPEN_CONTAINERS ? cutsOf(last, depth + 1) : [];
  return [...inner.map((cut) => rebuilt([...entries, [key, cut]])), rebuilt(entries)];
}

/** As much of a specification that is still being written as is valid. */
export function salvagePartialSpec(spec: unknown): WidgetSpec | undefined {
  if (!isRecord(spec) || !isRecord(spec.layout)) return undefined;
  for (const cut of cutsOf(spec)) {
    const result = checkWidgetSpec(cut);
    if (result.ok) return result.spec;
  }
  return undefined;
}

/** Nothing before the title has come. */
export function partialWidgetRecord(callId: string, args: unknown): WidgetRecord | undefined {
  const record: WidgetRecord = { ...headOf(callId, args), partial: true };
  if (!record.title || !isRecord(args)) return undefined;
  const loading = (Array.isArray(args.loading) ? args.loading : [])
    .filter((line) => typeof line === 'string' && line.trim())
    .slice(0, MAX_LOADING_LINES)
    .map((line) => line.slice(0, MAX_LOADING_LENGTH));
  if (loading.length > 0) record.loading = loading;
  const html = typeof args.html === 'string' ? args.html : '';
  if (html.length > WIDGET_LIMITS.htmlBytes || (jsonLength(args.spec) ?? 0) > WIDGET_LIMITS.specBytes) {
    return { ...record, err: tx('组件太大了') };
  }
  const spec = salvagePartialSpec(args.spec);
  return { ...record, ...(spec && { spec }), ...(html.trim() && { html }) };
}
