import { mt } from '@lumivane/core/i18n';
import { checkScheduleSpec } from './spec.ts';

/** The arguments of `schedule_task`. */
export interface TaskCall {
  name?: string;
  prompt?: string;
  when?: unknown;
  mode?: string;
  remind?: boolean;
}

/** The fields of the task that a call asks for. Throws what the model must put right. */
export function checkTaskCall(call: TaskCall) {
  const [name, prompt] = [call.name?.trim(), call.prompt?.trim()];
  if (!name || !prompt) throw new Error(mt('name 和 prompt 都不能空', 'Neither name nor prompt may be empty'));
  const mode = call.mode === 'thread' ? ('thread' as const) : ('new' as const);
  return { name, prompt, spec: checkScheduleSpec(call.when), mode, remind: call.remind === true };
}
