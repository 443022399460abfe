import type { BgJob, DelegationEvent } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { createWorkRecord } from '../../unfinished-work/index.ts';

interface Work {
  sid: string;
  /** As the user knows it: a command, a workflow's title or a subagent's kind. */
  name: string;
}

const record = createWorkRecord<Work>('background-work.json');
const delegated = new Map<string, Work>();

export const noteCommands = (jobs: BgJob[]): void =>
  record.set(
    'commands',
    jobs.flatMap(({ sid, command, running }) => (running ? { sid, name: command } : [])),
  );

/** Follows the workflows and subagents that go on after their turn. */
export function noteDelegation(sid: string, event: DelegationEvent): void {
  if (event.type === 'sub_done' || event.type === 'bg_done') return;
  const key = `${sid} ${event.type === 'wf' ? event.run : event.parent}`;
  const { ev } = event;
  if (ev.type === 'start') delegated.set(key, { sid, name: ev.title });
  else if (ev.type === 'state' && ev.running && ev.bg) delegated.set(key, { sid, name: ev.kind ?? tx('子 agent') });
  else if (!(ev.type === 'finish' || (ev.type === 'state' && !ev.running)) || !delegated.delete(key)) return;
  record.set('delegated', [...delegated.values()]);
}

/** What ended with the application, for a conversation that has not heard of it. */
export const endedWork = (sid: string): string[] => record.cutOff((work) => work.sid === sid).map(({ name }) => name);

export const forgetEndedWork = (sid: string): void => record.told((work) => work.sid === sid);
