import { mt } from '@lumivane/core/i18n';
import type { ScriptBundle } from '../sandbox/index.ts';
import type { JournalLine } from './journal.ts';

const literalCalls = (name: string, script: string): string[] => {
  const call = new RegExp(`\\b${name}\\s*\\(\\s*(['"\`])([^'"\`\\n]+)\\1`, 'g');
  return [...new Set(Array.from(script.matchAll(call), (match) => match[2]))];
};

/** The whole of what will run, for the card that asks. */
export function workflowApprovalText(
  description: string | undefined,
  script: string,
  saved: Record<string, string> = {},
): string {
  const phases = literalCalls('phase', script);
  const head = [description?.trim(), phases.length > 0 && mt('阶段：', 'Phases: ') + phases.join(' → ')];
  const called = Object.entries(saved).map(([name, text]) => `// ── workflow('${name}') ──\n${text}`);
  return [head.filter(Boolean).join('\n'), script, ...called].filter(Boolean).join('\n\n');
}

/** Reads, once, all that a call will run: its own script, a saved one, or that of the run which it resumes. */
export async function workflowBundleOf(
  call: { script?: string; name?: string; resume?: string; args?: unknown },
  readSaved: (name: string) => Promise<string | undefined>,
  readRun: (run: string) => Promise<JournalLine[] | undefined>,
): Promise<ScriptBundle> {
  const { name, resume } = call;
  const earlier = resume ? (await readRun(resume))?.findLast((line) => line.k === 'run') : undefined;
  if (resume && !earlier) throw new Error(mt(`没有编号为 ${resume} 的运行`, `There is no run with id ${resume}`));
  const args = call.args ?? earlier?.args;

  const script = call.script?.trim() ? call.script : name && (await readSaved(name));
  if (!script) {
    if (name) throw new Error(mt(`没有叫 ${name} 的已保存脚本`, `There is no saved script named ${name}`));
    if (earlier?.script) return { script: earlier.script, saved: earlier.saved ?? {}, args };
    throw new Error(mt('需要 script、name 或 resume', 'One of script, name and resume is needed'));
  }

  const saved = new Map<string, string>();
  const wanted = new Set(literalCalls('workflow', script));
  for (const callee of wanted) {
    // A name that is not saved may stand in a comment or a prompt; calling it fails in the script.
    const text = await readSaved(callee);
    if (text === undefined) continue;
    saved.set(callee, text);
    for (const further of literalCalls('workflow', text)) wanted.add(further);
  }
  return { script, saved: Object.fromEntries(saved), args };
}
