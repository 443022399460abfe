/*
 * Offers agents two tools, one that carries out actions on a song's stages and one that looks up
 * how other tools are described. The first rests on stageAction, which takes loosely typed
 * arguments, keeps the user's decisions from agents and hands the work to Production or to the
 * functions for brief, handbook and goals. stageAction doesn't load the word checks itself, so its
 * caller has to await production.look for the song beforehand, as the stage tool does.
 */
import { type BriefView, REFUSALS, SINGING_VERDICTS, STAGES, type StageName, type Texts } from '@lumivane/core/music';
import Type from 'typebox';
import { keepGoals } from '../delivery/index.ts';
import { type Context, isAgent, oneOf, refusal, type Song, type Tool, toolOf } from '../engine/index.ts';
import { briefState, briefView, setBrief } from './brief.ts';
import { HANDBOOK } from './handbook.ts';
import { declarationOf, stagePrompt } from './prompt.ts';
import { isStage, recordOf } from './record.ts';
import type { Production } from './status.ts';

/**
 * What the tool's schema offers to agents. A new action needs an entry here and a case in
 * stageAction; with the entry alone it would end in the refusal at the bottom of the switch.
 */
const ACTIONS = [
  'status',
  'prompt',
  'start',
  'advance',
  'brief',
  'set_brief',
  'brief_view',
  'mix_handbook',
  'set_reference_goals',
  'conclude',
] as const;
/** What only the user decides. */
const USER_ACTIONS: readonly unknown[] = ['set_policy', 'take_over', 'hand_back', 'arbitrate'];

/**
 * Nothing is known of the values, so they are narrowed in the cases below or by the functions that
 * receive them.
 */
type Args = Record<string, unknown>;

/**
 * A lang among the arguments wins if it is zh or en; anything else falls back without a refusal.
 */
const langOf = ({ lang }: Args, otherwise: keyof Texts): keyof Texts =>
  lang === 'zh' || lang === 'en' ? lang : otherwise;

/** Carries out an action of the stages, for a view or an agent. */
export function stageAction(song: Song, args: Args, actor: string, production: Production, lang: keyof Texts): object {
  const { action } = args;
  const byAgent = isAgent(actor);
  // Stands before the switch, so that an agent is refused even if it sends an action that its
  // schema doesn't list.
  if (byAgent && USER_ACTIONS.includes(action))
    throw refusal(REFUSALS.userOnly, `只有用户能做：${action}`, `Only the user can do this: ${action}`);
  // Lets a value through only as a known stage, and otherwise names the ones there are.
  const stageIn = (value: unknown): StageName => {
    if (isStage(value)) return value;
    const known = STAGES.join(', ');
    throw refusal(
      REFUSALS.badRequest,
      `没有这个阶段：${value}；有：${known}`,
      `There is no stage ${value}; there are: ${known}`,
    );
  };
  // Taken before any action runs, so the brief's state tells whether the stages had begun when the
  // call came in.
  const started = recordOf(song) !== undefined;
  switch (action) {
    case 'status':
      return production.status(song);
    case 'prompt':
      return { prompt: stagePrompt(song, production, langOf(args, lang)) };
    case 'start':
      return production.start(song);
    case 'advance':
      return production.advance(song);
    case 'set_policy':
      // Gets all the arguments, of which setPolicy reads only unattendedStall.
      return production.setPolicy(song, args);
    case 'take_over':
      // A reason that isn't a string is dropped, while a wrong stage is refused.
      return production.takeOver(song, stageIn(args.stage), typeof args.reason === 'string' ? args.reason : undefined);
    case 'hand_back':
      return production.handBack(song);
    case 'conclude':
      // The values go on unchecked because conclude judges them itself. The actor is kept as the
      // author of the conclusion.
      return production.conclude(
        song,
        { verdict: args.verdict, note: args.note, regressionNote: args.regressionNote },
        actor,
      );
    case 'arbitrate':
      return production.arbitrate(song, args.decision, typeof args.reason === 'string' ? args.reason : undefined);
    case 'set_brief': {
      const { brief, provenance } = args;
      setBrief(song, { brief, provenance, by: byAgent ? 'agent' : 'user', lang });
      return briefState(song, started);
    }
    case 'brief':
      return briefState(song, started);
    case 'brief_view': {
      // The stage asked for comes first, then the one the song is at, and for a song that hasn't
      // begun the first of all.
      const stage = args.stage === undefined ? (recordOf(song)?.stage ?? STAGES[0]) : stageIn(args.stage);
      const { briefRev } = briefState(song, started);
      return { stage, view: briefView(song, stage, langOf(args, lang)), briefRev } satisfies BriefView;
    }
    case 'mix_handbook': {
      const topic = args.topic === undefined ? 'flow' : String(args.topic);
      // Only the handbook's own keys count, so a topic such as "constructor" doesn't reach an
      // inherited property. An unknown topic gives no sections, but the reply still lists the
      // topics to choose from.
      const chapter = Object.hasOwn(HANDBOOK, topic) ? HANDBOOK[topic] : [];
      return {
        topic,
        topics: Object.keys(HANDBOOK),
        sections: chapter.map((text) => ({ text: text[langOf(args, lang)] })),
      };
    }
    case 'set_reference_goals':
      // The status returned next reads the goals again and shows them under reference if there are
      // any.
      keepGoals(song, args);
      return production.status(song);
    default:
      throw refusal(REFUSALS.badRequest, `没有这个动作：${action}`, `There is no such action: ${action}`);
  }
}

const stageTool = (context: Context, production: Production) =>
  toolOf({
    name: 'tessik_stage',
    category: 'edit',
    description: {
      zh: '整首歌的分阶段制作。status：现在在哪个阶段、还差什么；start：开始；advance：这一阶段的检查都过了，进入下一阶段；prompt：这一阶段要做什么；brief、set_brief、brief_view：制作方案；mix_handbook：混音手册（topic：flow、balance、eq、dynamics、space、vocal、master）；conclude：歌声听得怎么样（verdict、note；比开始时差了就写 regressionNote）。',
      en: 'Produces a whole song in stages. status: where it stands and what is missing; start: begins; advance: goes on to the next once all checks pass; prompt: what the stage is for; brief, set_brief, brief_view: the production brief; mix_handbook: advice on mixing (topic: flow, balance, eq, dynamics, space, vocal, master); conclude: how the singing came out (verdict, note; regressionNote if it is worse than at first).',
    },
    fields: {
      action: oneOf(...ACTIONS),
      stage: Type.Optional(oneOf(...STAGES)),
      brief: Type.Optional(Type.Object({}, { additionalProperties: true })),
      topic: Type.Optional(oneOf(...Object.keys(HANDBOOK))),
      verdict: Type.Optional(oneOf(...SINGING_VERDICTS)),
      note: Type.Optional(Type.String()),
      regressionNote: Type.Optional(Type.String()),
      label: Type.Optional(Type.String()),
      vocalRelLu: Type.Optional(Type.Number()),
      spectralTiltDbPerOct: Type.Optional(Type.Number()),
      lraLu: Type.Optional(Type.Number()),
      mixingNotes: Type.Optional(Type.Array(Type.String())),
      masteringNotes: Type.Optional(Type.Array(Type.String())),
    },
    async run(song, args, { actor }) {
      // The checks read the word results without waiting, so these have to be loaded before the
      // action runs.
      await production.look(song);
      return stageAction(song, args, actor, production, context.lang());
    },
  });

const describeTool = (context: Context) =>
  toolOf({
    name: 'tessik_describe',
    category: 'read',
    description: {
      zh: '给出 tessik_ 工具的完整说明和参数。只写了名字、没有参数的工具，先查再用。',
      en: 'Gives the full description and parameters of tessik_ tools. Ask before you use one that shows no parameters.',
    },
    fields: { tools: Type.Array(Type.String(), { minItems: 1, maxItems: 8 }) },
    run(_, { tools }) {
      const known = context.tools.specs();
      // One unknown name refuses the whole call, and the refusal lists all the unknown ones.
      const unknown = tools.filter((name) => !known.some((spec) => spec.name === name));
      if (unknown.length > 0)
        throw refusal(
          REFUSALS.badRequest,
          `没有这些工具：${unknown.join('、')}`,
          `There are no such tools: ${unknown.join(', ')}`,
        );
      // Filtering the known tools, not the names asked for, gives them in the registry's order and
      // only once if a name is repeated.
      return {
        tools: known.filter(({ name }) => tools.includes(name)).map((spec) => declarationOf(spec, context.lang())),
      };
    },
  });

/**
 * The production passed in has to be the one whose noteRun is told of tool runs. What was heard of
 * the mix lives in that object, and another would report it as not listened to.
 */
export const agentTools = (context: Context, production: Production): Tool[] => [
  stageTool(context, production),
  describeTool(context),
];
