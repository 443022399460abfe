/** What the views read of a Ruzov Azir run. */
export interface WorkflowRecord {
  run?: string;
  title?: string;
  phase?: string;
  script?: string;
  state?: string;
  entries?: { phase?: string; status: string; label: string }[];
}

export interface WorkflowPhase {
  /** Empty for the agents that belong to no phase. */
  name: string;
  done: number;
  total: number;
  agents: { name: string; state: string }[];
}

export interface WorkflowProgress {
  phases?: WorkflowPhase[];
  /** The phase to come. */
  next?: string;
  childRunning?: number;
  childDone?: number;
}

/** One that failed or was stopped has ended, but its work is not done. */
const isFinished = ({ status }: { status: string }): boolean => status === 'done';

/** A script declares a phase by calling `phase` with its name. */
const declaredPhases = (script: string): string[] =>
  [...script.matchAll(/\bphase\s*\(\s*(["'`])((?:(?!\1)[^\n$])+)\1/g)].map((call) => call[2]!);

export function workflowProgress({ entries = [], script = '', state }: WorkflowRecord): WorkflowProgress {
  const named = entries.map(({ phase = '' }) => phase);
  const names = new Set([...(named.includes('') ? [''] : []), ...declaredPhases(script), ...named]);
  const phases = [...names].map((name): WorkflowPhase => {
    const own = entries.filter(({ phase = '' }) => phase === name);
    const agents = own.map(({ label, status }) => ({ name: label, state: status }));
    return { name, done: own.filter(isFinished).length, total: own.length, agents };
  });
  const coming = phases.slice(phases.findLastIndex(({ total }) => total > 0) + 1).find(({ name }) => name);
  return {
    ...(phases.some(({ name }) => name) && { phases }),
    ...(state === 'running' && coming && { next: coming.name }),
    ...(entries.length > 0 && {
      childRunning: entries.filter(({ status }) => status === 'running').length,
      childDone: entries.filter(isFinished).length,
    }),
  };
}
