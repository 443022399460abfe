// Checks what a window asks. Only a request that passes reaches the service.
import type { HubSource, TransferSource, ZazeduzSource } from '@lumivane/core/channels';
import { isRecord, type JsonRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { fail } from './deps.ts';
import type { Transfer } from './service.ts';
import { unknownTransfer } from './undo.ts';

/** Also the marker of a fork that has had no turn yet. */
const SESSION = /^\w[\w.:@-]{7,199}$/;
/**
 * Anchored at both ends, so a space or a slash anywhere refuses the name: 'a b' and '../x' both
 * fail.
 */
const SHELL = /^[\w.-]{1,64}$/;
const MODEL = /^[\w.:[\]/-]{1,120}$/;
/**
 * Both limits count list entries, not characters, because isList compares them with the array's
 * length.
 */
const MAX_TRANSCRIPT = 500_000;
const MAX_RECORD = 100_000;

/** A Dudor chat's transcript, which no window has. */
export type DudorReader = (sid: string) => Promise<unknown[]>;

/**
 * An empty string fails too, so callers treat '' like a value that was not given. The default
 * limit of 200 holds for chat ids; other fields pass their own.
 */
const isStr = (value: unknown, most = 200): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= most;
const matches = (value: unknown, form: RegExp): value is string => typeof value === 'string' && form.test(value);
const isList = (value: unknown, most: number): value is unknown[] => Array.isArray(value) && value.length <= most;
/**
 * Refuses control characters, which sort below the space: 'a\n' fails at its second letter.
 */
const isChat = (value: unknown): value is string => isStr(value) && [...value].every((letter) => letter >= ' ');

/**
 * An empty session passes only with a record that has entries, since the words must come from one
 * of the two. The default covers undefined alone, so a null session fails the pattern.
 */
function hubSource({ shell, session = '', record }: JsonRecord): HubSource | undefined {
  if (!matches(shell, SHELL) || (record !== undefined && !isList(record, MAX_RECORD))) return undefined;
  const isNamed = session === '' ? !!record?.length : matches(session, SESSION);
  return isNamed ? { shell, session: session as string, ...(record && { record }) } : undefined;
}

export function createTransferOps(service: () => Transfer, readDudor?: DudorReader) {
  async function zazeduzSource(given: unknown, sid: unknown): Promise<ZazeduzSource | undefined> {
    if (!isRecord(given)) return undefined;
    const { project, id, engine } = given;
    // A transcript that the window did send wins over the reader, even for this engine.
    const isInPi = engine === 'pro' && !Array.isArray(given.transcript);
    // A bad sid gives false, and an absent reader or a failed read gives undefined. The list check
    // below refuses them all alike.
    const transcript = isInPi ? isStr(sid) && (await readDudor?.(sid).catch(() => undefined)) : given.transcript;
    if (!isList(transcript, MAX_TRANSCRIPT)) return undefined;
    // These fields are optional extras: one that is malformed is dropped, while a malformed
    // transcript refuses the whole source.
    const named = { ...(isStr(id, 128) && { id }), ...(isStr(engine, 16) && { engine }) };
    return { zazeduz: { transcript, ...(isStr(project, 4095) && { project }), ...named } };
  }

  async function sourceOf(from: unknown, sid: unknown): Promise<TransferSource | undefined> {
    if (!isRecord(from)) return undefined;
    // The key alone decides, so { zazeduz: null } is refused and does not fall through to the hub
    // form.
    return 'zazeduz' in from ? zazeduzSource(from.zazeduz, sid) : hubSource(from);
  }

  return {
    async can(request: unknown) {
      // Object() turns null and undefined into an empty object, so destructuring can't throw and
      // the checks below give the refusal.
      const { sid, root, from: given, readOnly } = Object(request);
      const from = await sourceOf(given, sid);
      if (!from) return fail(tx('转接来源无效'));
      if (typeof root !== 'string') return fail(tx('没有项目文件夹'));
      return service()
        .can({ root, from, readOnly: readOnly === true })
        .catch((error) => fail(error));
    },

    async transfer(request: unknown) {
      const { sid, root, from: given, to, into, readOnly, as, model } = Object(request);
      // Checked before sourceOf, which may use the sid to read a chat's transcript.
      if (!isStr(sid)) return fail(tx('找不到这段对话'));
      if (typeof root !== 'string') return fail(tx('没有项目文件夹'));
      const from = await sourceOf(given, sid);
      if (!from) return fail(tx('转接来源无效'));
      if (!matches(to, SHELL)) return fail(tx('转接的目标外壳无效'));
      // It would change a session of the user's own, and leave no file that an undo could remove.
      if (into !== undefined) return fail(tx('转接的目标会话无效'));
      if (as !== undefined && !isChat(as)) return fail(tx('找不到这段对话'));
      if (model !== undefined && !matches(model, MODEL)) return fail(tx('转接的目标外壳无效'));
      // The request is built anew from checked fields, so extra properties of the window's object
      // stay behind. Only a literal true counts as readOnly. No catch is needed, as the service
      // turns a rejection into a failure.
      return service().transfer({ sid, root, from, to, readOnly: readOnly === true, as, model });
    },

    async undo(request: unknown) {
      const { id, force, sid } = Object(request);
      if (!isStr(id, 64)) return unknownTransfer();
      return service().undo({ id, force: force === true, ...(isStr(sid) && { sid }) });
    },

    ledger(request: unknown) {
      const { sid } = Object(request);
      return isStr(sid) ? service().ledger(sid) : [];
    },
  };
}
