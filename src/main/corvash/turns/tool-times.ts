import type { KvEvent } from '@lumivane/core/channels';
import type { Span } from '../checkpoint/index.ts';

/** These change no file. */
const ONLY_LOOKING = new Set([
  ...['read_file', 'view_image', 'grep', 'glob', 'list_dir', 'web_search', 'web_fetch', 'todo_write'],
  ...['compact_context', 'show_widget', 'read_widget_guide'],
]);
const EDITS = ['write_file', 'edit_file'];
/** An event may come a little later than what it tells of, and disks keep time roughly. */
const LAG_MS = 1000;
const AT_ONCE_MS = 20;

/** Notes when a turn's tools are at work. */
export function createToolTimes() {
  const open = new Map<string, { at: number; after: number; names?: string; before: Span[] }>();
  const ended: Span[] = [];
  let lastEvent = Date.now();

  return {
    note(told: KvEvent): void {
      const now = Date.now();
      // A subagent may outlive the call that started it.
      const event = told.type === 'sub' ? told.ev : told;
      if (event.type === 'tool_start' && !ONLY_LOOKING.has(event.name))
        open.set(event.id, { at: now, after: lastEvent, before: [] });
      // While an edit waits for its approval, the user may be writing elsewhere.
      const edit = event.type === 'tool_result' && EDITS.includes(event.name) && open.get(event.id);
      if (edit && event.diff)
        edit.names = event.diff
          .match(/^(?:---|\+\+\+) .*/gm)
          ?.join('\n')
          .replaceAll('\\', '/');
      const call = event.type === 'tool_end' && open.get(event.id);
      if (call) {
        open.delete(event.id);
        // Some shells tell of a call only when it is done. It ran at some time since what they told before.
        const began = now - call.at < AT_ONCE_MS ? call.after : call.at;
        ended.push(...call.before, [began - LAG_MS, now + LAG_MS, call.names]);
      }
      lastEvent = now;
    },
    /** A call has waited since then for its approval, which has just been decided. Meanwhile it changed nothing. */
    waited(id: string, since: number): void {
      const call = open.get(id);
      if (!call) return;
      if (call.at < since) call.before.push([call.at - LAG_MS, since + LAG_MS]);
      call.at = call.after = Date.now();
    },
    /** Calls that never ended count up to now. */
    spans: (): Span[] => [
      ...ended,
      ...[...open.values()].flatMap(({ at, before }): Span[] => [...before, [at - LAG_MS, Date.now() + LAG_MS]]),
    ],
  };
}
