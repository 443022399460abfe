import { type ChatEvent, MIRRORED_FIELDS, planOf, type Step } from '@lumivane/ai/chat';
import { inOwnLanguage } from '@lumivane/core/i18n';
import { type Field, patchSession, pickFields, sessionOf, toast } from '../state/index.ts';

type Act = Exclude<Step, { do: 'notify' }>;
type Acts = { [Name in Act['do']]: (key: string, step: Extract<Act, { do: Name }>) => unknown };

const acts: Partial<Acts> = {};

/** For those who do what an event asks for beside the change that it makes. */
export function onStep<Name extends Act['do']>(name: Name, act: Acts[Name]): void {
  acts[name] = act as Partial<Acts>[Name];
}

/**
 * The main process puts what agents do into the conversation. To one page it leaves what only a page can do, and the fields
 * that only pages know.
 */
export async function takeStep(key: string, event: Exclude<ChatEvent, { type: 'done' }>): Promise<void> {
  const { next, turn: _, ...plan } = planOf(sessionOf(key), event, {});
  const own = (Object.keys(plan) as Field[]).filter((name) => name === 'queued' || !MIRRORED_FIELDS.includes(name));
  if (own.length > 0) patchSession(key, pickFields(plan, own));
  if (next?.do === 'notify') toast(inOwnLanguage(next.text));
  else if (next) await acts[next.do]?.(key, next as never);
}
