// The transfer service over shells that are only files, with a chat that does to it what a window and the core do.
import { randomUUID } from 'node:crypto';
import { appendFileSync, copyFileSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { crc32 } from 'node:zlib';
import type { KvEvent, ShellInfo, TransferDone, TransferReq } from '@lumivane/core/channels';
import { createRegistry, type KvDeps, type ShellAdapter } from '../../src/main/corvash/adapter/index.ts';
import { compatEntryOf, metaOf } from '../../src/main/corvash/catalog/index.ts';
import { emptyDropped, type HistoryItem, withInlineContext } from '../../src/main/corvash/history/index.ts';
import {
  createLineageStore,
  createTransfer,
  createTransferStore,
  type TransferDeps,
} from '../../src/main/corvash/transfer/index.ts';
import { folderWith } from './folder.ts';

const SHELLS = ['claude', 'codex', 'antigravity'];
/**
 * A row that marks a compaction. `read` gives only the items after the last one, but counts them
 * all.
 */
const COMPACTED = { compacted: true };

const linesOf = (rows: object[]) => rows.map((row) => `${JSON.stringify(row)}\n`).join('');

interface Message {
  role: 'user' | 'assistant';
  text: string;
  xfer?: true;
}

/** Claude Code and Codex can be read and written, Codex also appended to; Antigravity can only be resumed. */
export function transferWorld(changes: Partial<TransferDeps> = {}) {
  const folder = folderWith();
  const [root, home] = [join(folder, 'project'), join(folder, 'home')];
  for (const path of [root, home]) mkdirSync(path);
  const fileOf = (session: string) => join(home, `${session}.jsonl`);

  function read(session: string) {
    const file = fileOf(session);
    // Each row ends with a line break, so the last piece of the split is empty and is dropped.
    const rows = readFileSync(file, 'utf8')
      .split('\n')
      .slice(0, -1)
      .map((line) => JSON.parse(line));
    // Without a compaction the index is -1 and the slice starts at 0. With the rows question,
    // answer, mark, summary it is 2, so only the summary is left.
    const items: HistoryItem[] = rows.slice(rows.findLastIndex(({ compacted }) => compacted) + 1);
    const compactions = rows.filter(({ compacted }) => compacted).length;
    const { size, mtimeMs: modifiedAt } = statSync(file);
    const turns = items.filter(({ kind }) => kind === 'user').length;
    const meta = {
      file,
      size,
      modifiedAt,
      turns,
      compactions,
      ...(compactions > 0 && { compactedSession: true as const }),
    };
    return { items, rows, dropped: emptyDropped(), meta };
  }

  function adapterOf(id: string): ShellAdapter {
    const bare: ShellAdapter = {
      meta: metaOf(id)!,
      models: async () => ({ models: [] }),
      runTurn: () => Promise.reject(new Error('A transfer runs no turn')),
    };
    if (id === 'antigravity') return bare;
    return {
      ...bare,
      readHistory: async (_, { session }) => read(session),
      async injectHistory(_, { session: open, items }) {
        if (open && id !== 'codex') throw new Error('cannot append');
        // An open session is appended to, otherwise a new one gets a file. Size and checksum are
        // reported only for the new file, where the text just written is the whole content.
        const [session, text, lines] = [open ?? randomUUID(), linesOf(items), items.length];
        appendFileSync(fileOf(session), text);
        if (open) return { session, lines, mode: 'inject' };
        const bytes = { bytes: Buffer.byteLength(text), checksum: crc32(text) };
        return { session, lines, mode: 'file', file: fileOf(session), home, ...bytes, read: read(session) };
      },
    };
  }

  const infoOf = (id: string): ShellInfo => {
    const meta = metaOf(id)!;
    return { id, name: meta.name, state: 'ok', path: id, version: compatEntryOf(meta).transferTested };
  };
  const shells = Object.fromEntries(SHELLS.map((id) => [id, infoOf(id)]));
  const busy = new Set<string>();
  const events: KvEvent[] = [];
  const deps: TransferDeps = {
    registry: createRegistry(SHELLS.map(adapterOf)),
    // Looked up at each call, so a test that changes an entry of the returned `shells` changes
    // what the service is told next.
    shell: async (id) => shells[id]!,
    envFor: () => ({}),
    base: {} as KvDeps,
    store: createTransferStore(),
    lineage: createLineageStore(),
    async exclusive(sid, operation) {
      // Refuses at once instead of waiting for the running operation. The set is handed out too,
      // so a test can put a sid in it to make that chat count as busy.
      if (busy.has(sid)) throw new Error('busy');
      busy.add(sid);
      return operation().finally(() => busy.delete(sid));
    },
    privacy: (_, event) => events.push(event),
    ...changes,
  };
  const service = createTransfer(deps);
  const { handoff } = service;

  /** `shell` is "zazeduz" for Revazez. */
  function chatOn(shell: string) {
    // The methods change this object in place, since the caller and the closures below hold the
    // same one.
    const state = {
      sid: randomUUID() as string,
      shell,
      session: '',
      messages: [] as Message[],
      transcript: [] as unknown[],
    };
    // One entry per move that can be undone, newest last, with the state as it was before the
    // move.
    const undoable: { id: string; before: typeof state }[] = [];
    const append = (...rows: object[]) => appendFileSync(fileOf(state.session), linesOf(rows));
    const held = () => (state.shell === 'zazeduz' ? state.transcript : state.session ? read(state.session).items : []);

    function request(to: string): TransferReq {
      // A copy, so that what the chat does later can't change a request already made.
      const { sid, shell, session, messages: record, transcript } = structuredClone(state);
      const from = shell === 'zazeduz' ? { zazeduz: { transcript } } : { shell, session, record };
      return { sid, root, from, to, as: randomUUID() };
    }

    return {
      ...{ state, request, undoable },
      /** All that the model would be sent with the next message. */
      knows: () => JSON.stringify([held(), handoff.peek(state.sid, state.shell, state.session)?.text]),

      say(text: string, reply = 'Noted.'): void {
        const { sid, shell } = state;
        state.messages.push({ role: 'user', text }, { role: 'assistant', text: reply });
        if (shell === 'zazeduz')
          return void state.transcript.push({ role: 'user', content: text }, { role: 'assistant', content: reply });
        // Asked with the session as it stands before a first message opens one. The block goes
        // into the user's row and is reported as delivered only once that row is in the file,
        // under the session id that now holds it.
        const block = handoff.peek(sid, shell, state.session);
        state.session ||= randomUUID();
        append({ kind: 'user', text: withInlineContext(block?.text ?? '', text) }, { kind: 'assistant', text: reply });
        if (block) handoff.delivered(sid, block.id, state.session);
        handoff.note(sid, shell, state.session, root);
      },

      compact: (summary: string): void => append(COMPACTED, { kind: 'user', text: summary, tag: 'summary' }),

      /** Takes back the last turn, which gives the session a new id. */
      async rollBack(): Promise<void> {
        const { sid, shell, session } = state;
        const rolled = await handoff.rollback!({ sid, root, harness: { shell, session } }, async () => {
          // A turn is two rows, a question and its answer. Of four rows, two go into a file under
          // the new id. Of two rows none are left, so no file is written and the empty session
          // makes the next `say` open one.
          const [kept, copy] = [read(session).rows.slice(0, -2), randomUUID()];
          if (kept.length > 0) writeFileSync(fileOf(copy), linesOf(kept));
          return { session: kept.length > 0 ? copy : '' };
        });
        Object.assign(state, { session: rolled.session, messages: state.messages.slice(0, -2) });
      },

      /** Goes on in a fork. The session that it leaves goes on with `apart`. */
      async fork(apart: HistoryItem, compacts?: boolean): Promise<void> {
        const { sid, shell, session } = state;
        const [as, copy] = [randomUUID(), randomUUID()];
        copyFileSync(fileOf(session), fileOf(copy));
        await handoff.fork!({ sid, root, harness: { shell, session } }, as, async () => ({ session: copy }));
        // `append` writes to `state.session`, which is still the old one here. After the next line
        // it would write into the fork.
        append(...(compacts ? [COMPACTED] : []), apart);
        Object.assign(state, { sid: as, session: copy });
        // The kept states belong to the chat that was left, so they are not to be restored in the
        // fork.
        undoable.length = 0;
      },

      async move(to: string): Promise<TransferDone> {
        const asked = request(to);
        const result = await service.transfer(asked);
        if (!result.ok) throw new Error(result.error);
        const { mode, card, chat, session = '' } = result;
        // The state is copied before it changes below. A result without a card id can't be undone,
        // and it also ends the undoing of the moves before it.
        if (card.id) undoable.push({ id: card.id, before: structuredClone(state) });
        else undoable.length = 0;
        // These moves go on in a new chat, under the id that the request proposed. Others keep
        // their sid.
        if (state.shell === 'zazeduz' || mode === 'portable' || mode === 'zazeduz') state.sid = asked.as!;
        const messages = [...(chat?.messages ?? state.messages), { role: 'assistant', text: '', xfer: true }];
        Object.assign(state, { shell: to, session, messages, transcript: chat?.transcript ?? [] });
        return result;
      },

      async undo(force = true) {
        const { id, before } = undoable.at(-1)!;
        const result = await service.undo({ id, force, sid: state.sid });
        // Brings back sid, shell, session and both records together. A refusal changes nothing and
        // leaves the entry on the stack for another try.
        if (result.ok) Object.assign(state, before);
        if (result.ok) undoable.pop();
        return result;
      },
    };
  }

  return { deps, service, root, home, shells, busy, events, fileOf, chatOn };
}
