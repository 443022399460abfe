import { createHash, randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PendingDelegation } from '@lumivane/ai/bots/host';
import type { BotId, RunId } from '@lumivane/core/bots';
import { mt } from '@lumivane/core/i18n';
import { saveFileNow } from '../../save/index.ts';

/** The bot chat that owns a delegated session, and for a start the call that asked for it. */
export interface DelegationOwner {
  botId: BotId;
  chatId: string;
  /** The run's. */
  id?: RunId;
  callId?: string;
}

export interface Delegation {
  id: string;
  /** Its real path. */
  project: string;
  state: 'working' | 'finished' | 'failed' | 'cancelled' | 'interrupted';
  updated: number;
  report?: string;
  progress?: string;
  /** The session that it was branched from. */
  parent?: string;
  readOnly?: boolean;
  /** It edits files, but runs no command. */
  noCommit?: boolean;
  /** The user has taken the session over. */
  human?: boolean;
  runId?: RunId;
  /** Of the turn. */
  receipt?: string;
  /** The result has reached the bot's chat. */
  delivered?: boolean;
}

const hash = (text: string) => createHash('sha256').update(text).digest('hex');
const isMissing = (error: unknown) => (error as { code?: string }).code === 'ENOENT';

const CURRENT = /^[a-z0-9]{8}\.json$/;
const ARCHIVED = /^[a-z0-9]{8}\.json\.[0-9a-f]{64}\.turn$/;

/** The receipt of a start: the same for the same call, however often the engine repeats it. */
export const receiptOf = ({ id, callId }: DelegationOwner): string =>
  id && callId ? hash(JSON.stringify([id, callId])) : randomUUID();

/**
 * Who owns which delegated session, on this computer alone: nothing in a library can give a bot access to one. Also keeps
 * each result until its chat has it. All of it happens at once, so that two changes never mix.
 */
export class DelegationStore {
  private readonly root: string;

  constructor(root: string) {
    this.root = root;
  }

  private folder(library: string, { botId, chatId }: DelegationOwner): string {
    return join(this.root, hash(JSON.stringify([library, botId, chatId])));
  }

  private file(library: string, owner: DelegationOwner, id: string): string {
    if (!CURRENT.test(`${id}.json`)) throw new Error('Invalid delegated session ID');
    return join(this.folder(library, owner), `${id}.json`);
  }

  private find(file: string): Delegation | undefined {
    try {
      return JSON.parse(readFileSync(file, 'utf8')) as Delegation;
    } catch (error) {
      if (isMissing(error)) return undefined;
      throw error;
    }
  }

  private write(file: string, record: Delegation): void {
    saveFileNow(file, JSON.stringify(record), { mode: 0o600 });
  }

  private names(library: string, owner: DelegationOwner, form: RegExp): string[] {
    try {
      return readdirSync(this.folder(library, owner)).filter((name) => form.test(name));
    } catch (error) {
      if (isMissing(error)) return [];
      throw error;
    }
  }

  private all(library: string, owner: DelegationOwner, form: RegExp): Delegation[] {
    const folder = this.folder(library, owner);
    return this.names(library, owner, form).flatMap((name) => this.find(join(folder, name)) ?? []);
  }

  read(library: string, owner: DelegationOwner, id: string): Delegation {
    const record = this.find(this.file(library, owner, id));
    if (record) return record;
    throw new Error('Unknown delegation in this chat');
  }

  /** Newest first. */
  list(library: string, owner: DelegationOwner): Delegation[] {
    return this.all(library, owner, CURRENT).sort((one, other) => other.updated - one.updated);
  }

  /** A session's turns, newest first. */
  history(library: string, owner: DelegationOwner, id: string): Delegation[] {
    const current = this.read(library, owner, id);
    const earlier = this.all(library, owner, ARCHIVED).filter(
      (turn) => turn.id === id && turn.receipt !== current.receipt,
    );
    return [current, ...earlier].sort((one, other) => other.updated - one.updated);
  }

  findReceipt(library: string, owner: DelegationOwner, receipt: string): Delegation | undefined {
    return [...this.list(library, owner), ...this.all(library, owner, ARCHIVED)].find(
      (turn) => turn.receipt === receipt,
    );
  }

  /** A turn that another one follows is kept beside it. */
  save(library: string, owner: DelegationOwner, record: Delegation): void {
    const file = this.file(library, owner, record.id);
    mkdirSync(this.folder(library, owner), { recursive: true, mode: 0o700 });
    const former = this.find(file);
    if (former?.receipt && former.receipt !== record.receipt) {
      const cut = {
        state: 'interrupted',
        report: `Zarize · ${mt('上一轮已中断', 'The previous turn was interrupted')}`,
      } as const;
      this.write(`${file}.${hash(former.receipt)}.turn`, { ...former, ...(former.state === 'working' && cut) });
    }
    this.write(file, { ...(former?.parent && { parent: former.parent }), ...record });
  }

  acknowledge(library: string, owner: DelegationOwner, id: string, receipt: string): void {
    const current = this.read(library, owner, id);
    if (current.receipt === receipt) {
      if (current.state !== 'working') this.save(library, owner, { ...current, delivered: true });
      return;
    }
    const file = `${this.file(library, owner, id)}.${hash(receipt)}.turn`;
    const turn = this.find(file);
    if (!turn) throw new Error('Unknown delegation in this chat');
    this.write(file, { ...turn, delivered: true });
  }

  /** The results that a chat has not had yet. A turn that nobody works on any more counts as interrupted. */
  pending(library: string, owner: DelegationOwner, isLive: (id: string) => boolean): PendingDelegation[] {
    const taken = new Set<string>();
    const owed: PendingDelegation[] = [];
    for (const turn of [...this.list(library, owner), ...this.all(library, owner, ARCHIVED)]) {
      const { id, state, delivered, runId, receipt } = turn;
      if (delivered || !runId || !receipt || taken.has(receipt)) continue;
      taken.add(receipt);
      if (state === 'working' && isLive(id)) continue;
      const text =
        turn.report ??
        `Zarize · ${mt(
          '任务在应用退出时中断。可以打开原会话检查进度并继续。',
          'The task was interrupted when the app quit. Open the original chat to check progress and continue.',
        )}`;
      if (state === 'working')
        this.save(library, owner, { ...turn, state: 'interrupted', report: text, updated: Date.now() });
      const acknowledge = () => this.acknowledge(library, owner, id, receipt);
      owed.push({ runId, session: id, receipt, text, acknowledge });
    }
    return owed;
  }
}
