/*
 * Wires the stages into the engine: it builds one `Production`, shared by the agent tools, the
 * automatic runs and the methods, and returns the `agent.*` methods that callers reach. The
 * methods hold little logic: they fetch the song, settle the language and pass the work on to the
 * other modules of this folder.
 */
import { BRIEF_GROUPS } from '@lumivane/core/music';
import { viewOf } from '../document/index.ts';
import { type MakePart, type Song, toolSpecsOf } from '../engine/index.ts';
import { AutoRuns } from './auto.ts';
import { briefIssues, seedBrief } from './brief.ts';
import { compactText } from './compact.ts';
import { beginStage } from './prompt.ts';
import { recordOf } from './record.ts';
import { historyView, replyView } from './replies.ts';
import { createRounds } from './rounds.ts';
import { Production } from './status.ts';
import { agentTools, stageAction } from './tools.ts';

/**
 * Used when a caller of `agent.historyView` names no number of its own.
 */
const KEPT_ROUNDS = 2;

/** The production of a whole song in stages, and all that leads agents through them. */
export const makeStages: MakePart = (context) => {
  // `lang` is a function, called anew for each request, so a change of language takes effect
  // without building the stages again.
  const { songs, tools, lang } = context;
  const production = new Production(context);
  const runs = new AutoRuns(context, production);
  const roundEnd = createRounds(production, lang);
  tools.onRun((run) => production.noteRun(run));
  // Waits for `production.look` before handing out the song, so what follows works on a song that
  // the production has already looked at.
  async function looked(project: string): Promise<Song> {
    const song = songs.get(project);
    await production.look(song);
    return song;
  }
  return {
    agentTools: agentTools(context, production),
    methods: {
      'agent.specs': () => toolSpecsOf([...tools.specs(), ...tools.agentSpecs()]),
      'agent.stage': async ({ project, args, actor = 'human' }) =>
        stageAction(await looked(project), { ...args }, actor, production, lang()) as Record<string, unknown>,
      'agent.stageBegin': ({ project, ...options }) => beginStage(context, songs.get(project), production, options),
      'agent.view': ({ tool, result, lean = false }) => replyView(tool, result, lean, lang()),
      'agent.historyView': ({ messages, keep = KEPT_ROUNDS }) => ({ ok: true, view: historyView(messages, keep) }),
      'agent.compactL0': async ({ project }) => {
        const song = await looked(project);
        const fullChars = viewOf(song).text.length;
        // In the blueprint stage no compact text is made: `text` is null and `chars` is 0, while
        // `fullChars` still gives the length of the full view for comparison.
        if (recordOf(song)?.stage === 'blueprint')
          return { ok: true, text: null, chars: 0, fullChars, skipped: 'blueprint' };
        const text = compactText(song, production, lang());
        return { ok: true, text, chars: text.length, fullChars };
      },
      'agent.roundEnd': async ({ project, ...round }) => roundEnd(await looked(project), round),
      'agent.harnessRunOpen': async ({ project, ...config }) => runs.open(await looked(project), config),
      'agent.harnessNext': ({ runId }) => runs.next(runId),
      'agent.harnessFeed': ({ runId, reply, message }, call) => runs.feed(runId, { reply, message }, call),
      'agent.harnessClose': ({ runId }) => {
        runs.close(runId);
        return {};
      },
      'agent.briefSchema': () => ({ groups: BRIEF_GROUPS }),
      'agent.validateBrief': ({ brief, assets }) => {
        // Warnings are returned but leave `ok` true: a voice that this computer lacks doesn't make
        // the brief invalid.
        const issues = briefIssues(brief, lang(), assets);
        return { ok: issues.every(({ severity }) => severity !== 'error'), issues };
      },
      'agent.briefSeed': ({ lang: wanted, ...source }) =>
        seedBrief({ ...source, lang: wanted === 'zh' || wanted === 'en' ? wanted : lang() }),
    },
  };
};
