import { mt } from '@lumivane/core/i18n';
import type { StageBegin } from '@lumivane/core/music';
import { Ahead, FRESH_MS } from './ahead.ts';
import type { HarnessEngine, HarnessProject, MusicHarnessOpts } from './ports.ts';
import { lumivanePrefs } from './prefs.ts';

/** What the stage has set for the requests that follow. */
export interface HarnessState {
  /** The song is being produced in stages. */
  active: boolean;
  stage?: string | undefined;
  /** Ends the system prompt. */
  stageText: string;
  /** The tools declared in this stage; null for all. */
  names: ReadonlySet<string> | null;
  slim: ReadonlyMap<string, { description: string; parameters: object }> | null;
  /** How many recent rounds keep their results whole. */
  keep: number;
}

export interface DeclaredTool {
  name: string;
  description?: string;
  parameters?: object;
}

/** These the stages need themselves. */
const ALWAYS_DECLARED: ReadonlySet<string> = new Set([
  'tessik_stage',
  'tessik_describe',
  'tessik_library',
  'tessik_install_asset',
]);

const joined = (texts: readonly (string | undefined)[]) => texts.filter(Boolean).join('\n\n');
export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

const compactNote = () =>
  mt(
    '从第二轮起，每次请求的末尾会附一份最新的【工程现状·紧凑 L0】：以它为准，细节不够再用工具取。',
    'From the second round on, each request ends with the latest [Project state · compact L0]: treat it as current, and fetch details with tools only when it falls short.',
  );

/** Where the song stands in its production, and what its present stage has set. `begun` is called with each new stage. */
export function createStage<Engine extends HarnessEngine>(
  { client, project, lang, slim }: MusicHarnessOpts<Engine>,
  say: (line: string) => void,
  begun: () => void,
) {
  const state: HarnessState = { active: false, stageText: '', names: null, slim: null, keep: 2 };
  const inactive = { active: false, stageText: '', names: null, slim: null };
  const status = new Ahead<Awaited<ReturnType<HarnessProject['stageStatus']>>>();
  /** When the engine last said where the song stands. */
  let heardAt = Number.NEGATIVE_INFINITY;
  const shortened = new WeakMap<object, { declaration: object; tool: object }>();

  function take(stage: string, { system, first, tools, policy }: StageBegin): void {
    const sections = (system?.sections ?? [])
      .filter(({ name }) => name !== 'guidelines')
      .map(({ text }) => text.trim());
    const note = slim() && stage !== 'blueprint' ? compactNote() : '';
    const { names = [], describeTool, toolDecl, declare = [] } = tools ?? {};
    const tiered = toolDecl === 'auto' || (tools as { slim?: boolean } | undefined)?.slim === true;
    Object.assign(state, {
      stage,
      active: true,
      stageText: joined([...sections, first?.stageSummary?.trim(), note]),
      names: names.length > 0 ? new Set([...names, ...(describeTool ? [describeTool] : [])]) : null,
      slim: tiered && declare.length > 0 ? new Map(declare.map(({ name, ...rest }) => [name, rest])) : null,
      keep: policy?.keepRounds ?? 2,
    } satisfies HarnessState);
    say(`stage ${stage}, ${state.stageText.length} chars, ${state.names?.size ?? 'all'} tools`);
  }

  /** Asks where the song stands, and fetches what a stage needs when it has begun. */
  async function sync(): Promise<HarnessState> {
    try {
      await client(async (engine) => {
        const song = await project(engine);
        const { started, stage, complete } = await (status.take() ?? song.stageStatus());
        if (!started || !stage || complete) {
          Object.assign(state, inactive, { stage: undefined });
          return;
        }
        if (state.active && state.stage === stage) return;
        begun();
        const answer = await song.stageBegin({
          lang: lang(),
          stageSummary: true,
          prefs: lumivanePrefs(),
          ...(slim() && { toolDecl: 'auto', briefDigest: true, leanReplies: true }),
        });
        if (answer.ok) take(stage, answer);
      });
      heardAt = Date.now();
    } catch (error) {
      say(`sync failed: ${messageOf(error)}`);
      Object.assign(state, inactive);
    }
    return state;
  }

  /** The same without asking, when the engine has told a moment ago and no tool has run since. */
  const recent = async (): Promise<HarnessState> => (Date.now() - heardAt < FRESH_MS ? state : sync());

  /** The tools of the present stage; null when the given ones are to stay. The same objects as long as the stage lasts. */
  function declared<T extends DeclaredTool>(tools: readonly T[]): T[] | null {
    const { active, names, slim: declarations } = state;
    if (!active || !names) return null;
    const isFree = (name: string) => !name.startsWith('tessik_') || ALWAYS_DECLARED.has(name);
    const kept = tools.filter(({ name }) => isFree(name) || names.has(name));
    if (!declarations) return kept.length === tools.length ? null : kept;
    return kept.map((tool) => {
      const declaration = isFree(tool.name) ? undefined : declarations.get(tool.name);
      if (!declaration) return tool;
      const known = shortened.get(tool);
      if (known?.declaration === declaration) return known.tool as T;
      const copy = { ...tool, description: declaration.description, parameters: declaration.parameters };
      shortened.set(tool, { declaration, tool: copy });
      return copy;
    });
  }

  return {
    state,
    sync,
    recent,
    declared,
    /** Asks ahead where the song stands, with what is asked for anyway. */
    askAhead: (song: HarnessProject) => status.ask(song.stageStatus()),
    /** A tool has run. */
    touched(): void {
      heardAt = Number.NEGATIVE_INFINITY;
      status.forget();
    },
    /** The engine has ended the stage. */
    ended(): void {
      state.stage = undefined;
      heardAt = Number.NEGATIVE_INFINITY;
    },
  };
}

export type Stage = ReturnType<typeof createStage>;
