/*
 * Turns a model's loosely typed tool arguments into typed requests for the owner, and the owner's
 * decision back into text for the model. Each check tidies its values first, then measures them
 * against the limits, and where there is a current version compares the two last, so the request
 * holds the tidied text and not the raw input. The first broken rule throws a message that says
 * what would be accepted. Nothing is saved or applied here, and no state is kept between calls;
 * the kind on each request tells them apart.
 */
import {
  BOT_MAX,
  type BotCard,
  type BotChatCard,
  type BotLimits,
  type QuestionStep,
  type RoutineDraft,
} from '@lumivane/core/bots';
import { mt } from '@lumivane/core/i18n';
import { checkScheduleSpec } from '../../schedules/index.ts';
import { AVATAR_COLORS, AVATAR_SHAPES, readAvatar, writeAvatar } from '../files/index.ts';
import { type AllowRefusal, checkAllowLists, scheduleProblem } from '../routines/index.ts';
import { charCount, oneLine } from '../texts/index.ts';

/**
 * Here questions and options count items; the other limits are lengths as charCount measures them.
 * The messages quote the same constants, so a changed limit changes its wording too.
 */
const MAX = {
  questions: 4,
  question: 500,
  options: 6,
  option: 120,
  routineName: 60,
  skillName: 60,
  skillDescription: 500,
  task: 200,
} as const;
const LEAST_OPTIONS = 2;

type Args = Record<string, unknown>;

/**
 * The declared never return lets TypeScript narrow after a guard: past a failed field check, field
 * is known to be set.
 */
function fail(zh: string, en: string): never {
  throw new Error(mt(zh, en));
}
/**
 * A missing value or one of the wrong type becomes an empty string, so it meets the same refusal
 * as a blank one.
 */
const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
const fits = (text: string, max: number) => text !== '' && charCount(text) <= max;

export interface QuestionRequest {
  kind: 'question';
  steps: QuestionStep[];
}

/**
 * Accepts one to four questions and refuses the whole list at the first bad one, naming it by its
 * place counted from 1.
 */
export function checkQuestions({ questions }: Args): QuestionStep[] {
  if (!Array.isArray(questions) || questions.length < 1 || questions.length > MAX.questions)
    fail(`questions 要有 1–${MAX.questions} 个问题`, `questions must have 1–${MAX.questions} questions`);
  return (questions as (Args | null)[]).map((given, index) => {
    // A null entry is read as an empty object, so it fails with the numbered message and not with
    // a TypeError.
    const { question, options, multi } = given ?? {};
    const i = index + 1;
    const text = textOf(question);
    if (!fits(text, MAX.question))
      fail(
        `第 ${i} 个问题要写，最多 ${MAX.question} 字`,
        `Question ${i} must be written, at most ${MAX.question} characters`,
      );
    // Options that are not an array become an empty list, which then fails the minimum count.
    const offered = (Array.isArray(options) ? options : []).map(oneLine);
    const countOk = offered.length >= LEAST_OPTIONS && offered.length <= MAX.options;
    // Duplicates are sought after tidying: 'a' and ' a' both become 'a', the set has size 1
    // against 2 options, and the question is refused.
    if (!countOk || new Set(offered).size < offered.length || !offered.every((option) => fits(option, MAX.option)))
      fail(
        `第 ${i} 个问题要有 ${LEAST_OPTIONS}–${MAX.options} 个互不相同、不空、不超过 ${MAX.option} 字的选项`,
        `Question ${i} needs ${LEAST_OPTIONS}–${MAX.options} different, non-empty options of at most ${MAX.option} characters`,
      );
    // Only the boolean true sets multi; otherwise the key is absent. Every step has own set, and
    // questionAnswer accordingly accepts words that are not among the options.
    return { text, options: offered, ...(multi === true && { multi }), own: true };
  });
}

const FIELDS = ['instructions', 'name', 'label', 'avatar'] as const;
export type BotField = (typeof FIELDS)[number];

export interface BotUpdateRequest {
  kind: 'bot-update';
  field: BotField;
  before: string;
  after: string;
}

const same = () => fail('和现在的一样，不用提议', 'This is the same as now; nothing to propose');

/**
 * Both sides are brought to the same form before they are compared, so a change of outer spaces
 * alone is refused as no change.
 */
export function checkBotUpdate({ field: given, value }: Args, bot: BotCard): BotUpdateRequest {
  // Looking the name up in the list both refuses unknown fields, such as 'rights', and gives the
  // value its narrow type.
  const field = FIELDS.find((name) => name === given);
  if (!field) fail(`field 只能是 ${FIELDS.join(' / ')}`, `field must be one of ${FIELDS.join(' / ')}`);
  // Read whatever the field is, but used only for the avatar; text it can't make out ends as an
  // empty string below.
  const avatar = readAvatar(textOf(value));
  // A bot without a label counts as having an empty one, so clearing a label that isn't there is
  // the same as now.
  const before = {
    instructions: bot.instructions.trim(),
    name: bot.name,
    label: bot.label ?? '',
    avatar: writeAvatar(bot.avatar),
  }[field];
  // Writing the parsed avatar out again evens out its spelling: 'leaf  red' with two spaces equals
  // a stored 'leaf red'.
  const after = {
    instructions: textOf(value),
    name: oneLine(value),
    label: oneLine(value),
    avatar: avatar ? writeAvatar(avatar) : '',
  }[field];
  const { approvalDetail, name: nameMax } = BOT_MAX;
  if (field === 'instructions' && charCount(after) > approvalDetail)
    fail(`职责说明最多 ${approvalDetail} 字`, `Duties are at most ${approvalDetail} characters`);
  const isName = field === 'name' || field === 'label';
  // Name and label share one length limit, but only the name must not be empty; an empty label
  // passes.
  if ((field === 'name' && !after) || (isName && charCount(after) > nameMax))
    fail(
      `名字不能空，名字、头衔最多 ${nameMax} 字`,
      `The name cannot be empty; name and title are at most ${nameMax} characters`,
    );
  if (field === 'avatar' && !after) {
    const shapes = AVATAR_SHAPES.join(' / ');
    const colors = AVATAR_COLORS.join(' / ');
    fail(
      `头像写「形状 颜色」，形状是 ${shapes} 之一，颜色是 ${colors} 之一`,
      `Write the avatar as "shape color": shape is one of ${shapes}, color is one of ${colors}`,
    );
  }
  if (after === before) same();
  return { kind: 'bot-update', field, before, after };
}

export interface RoutineProposal {
  kind: 'routine-proposal';
  draft: RoutineDraft;
}

/**
 * The texts are looked up at each call, so they follow the language set at that moment.
 */
const refusals = (why: AllowRefusal): string =>
  ({
    'not-host': mt('不是网站名', 'not a site name'),
    private: mt('内网地址', 'a private address'),
    dup: mt('重复', 'listed twice'),
    'too-many': mt('太多了', 'too many'),
    ambiguous: mt('有好几个同名的集合，写 id', 'several collections have this name; give the id'),
    'no-such-set': mt('没有这个集合', 'no such collection'),
  })[why];

export interface ProposalContext {
  botId: string;
  now: number;
  limits: BotLimits;
  sets: readonly { id: string; name: string }[];
}

/**
 * Checks name, prompt, schedule and then the access lists, and stops at the first fault, so the
 * model hears of one kind of problem at a time.
 */
export function checkRoutineProposal(args: Args, { botId, now, limits, sets }: ProposalContext): RoutineProposal {
  const name = oneLine(args.name);
  if (!fits(name, MAX.routineName))
    fail(
      `name 不能空，最多 ${MAX.routineName} 字`,
      `name cannot be empty and is at most ${MAX.routineName} characters`,
    );
  const prompt = textOf(args.prompt);
  const { approvalDetail } = BOT_MAX;
  if (!fits(prompt, approvalDetail))
    fail(
      `prompt 不能空，最多 ${approvalDetail} 字`,
      `prompt cannot be empty and is at most ${approvalDetail} characters`,
    );
  const spec = checkScheduleSpec(args.when, now);
  const problem = scheduleProblem(spec, now, limits);
  // 'never' has to be handled first: what remains is an object with the shortest allowed interval.
  // Every 10 minutes under a 15-minute limit is answered with 15.
  if (problem === 'never') fail('这个时间表一次都不会跑', 'This schedule would never run');
  if (problem)
    fail(`太频繁了：最短每 ${problem.minutes} 分钟一次`, `Too often: at most once every ${problem.minutes} minutes`);
  const { allow, dropped } = checkAllowLists({ hosts: args.sites, sets: args.sets }, sets);
  // Duplicates are harmless, since the first mention stays in the list. Any other dropped entry
  // refuses the whole proposal, and the message names all of them with their reasons.
  const refused = dropped.filter(({ why }) => why !== 'dup').map(({ value, why }) => `「${value}」${refusals(why)}`);
  if (refused.length > 0) fail(`这几项不能用：${refused.join('；')}`, `These cannot be used: ${refused.join('; ')}`);
  return { kind: 'routine-proposal', draft: { botId, name, prompt, spec, enabled: true, allow } };
}

export const SCREEN_REASONS = ['login', 'captcha', '2fa', 'payment', 'other'] as const;

export interface ComputerRequest {
  kind: 'computer';
  why: (typeof SCREEN_REASONS)[number];
  task: string;
  screenId: string;
  url?: string;
  host?: string;
}

/**
 * The screen's id, url and host come from the caller and not from the model's arguments, so the
 * arguments can't point the owner to another screen.
 */
export function checkComputerAsk(
  args: Args,
  { id, url, host }: { id: string; url?: string; host?: string },
): ComputerRequest {
  const why = SCREEN_REASONS.find((reason) => reason === args.why);
  if (!why) fail(`why 只能是 ${SCREEN_REASONS.join(' / ')}`, `why must be one of ${SCREEN_REASONS.join(' / ')}`);
  const task = oneLine(args.task);
  if (!fits(task, MAX.task))
    fail(
      `task 要写一句给主人看的话，最多 ${MAX.task} 字`,
      `task must be one sentence for your owner, at most ${MAX.task} characters`,
    );
  // An empty or missing url or host leaves its key out altogether.
  return { kind: 'computer', why, task, screenId: id, ...(url && { url }), ...(host && { host }) };
}

export interface SkillProposal {
  kind: 'skill-proposal';
  name: string;
  description: string;
  body: string;
  before?: string;
}

/**
 * Serves new skills and changes to existing ones; without an existing skill the request has no
 * before.
 */
export function checkSkillProposal(args: Args, existing?: { source: string; body: string } | null): SkillProposal {
  // Spaces become hyphens before the checks, so 'My skill' is measured and returned as 'My-skill'.
  const name = oneLine(args.name).replace(/\s+/g, '-');
  // The symbols are refused anywhere in the name, a dot only at its start: '../x' breaks both
  // rules, while 'a.b' passes.
  if (!fits(name, MAX.skillName) || /[\\/:*?"<>|]|^\./.test(name))
    fail(
      `技能名不能空，最多 ${MAX.skillName} 字，不能带斜杠这类符号`,
      `The skill name must be 1–${MAX.skillName} characters without slashes or similar symbols`,
    );
  const description = oneLine(args.description);
  if (!fits(description, MAX.skillDescription))
    fail(`说明不能空，最多 ${MAX.skillDescription} 字`, `The description must be 1–${MAX.skillDescription} characters`);
  const body = textOf(args.body);
  const { approvalDetail } = BOT_MAX;
  if (!fits(body, approvalDetail))
    fail(`正文不能空，最多 ${approvalDetail} 字`, `The body must be 1–${approvalDetail} characters`);
  if (existing && existing.source !== 'library')
    fail(
      `已经有一个叫「${name}」的技能，不是书库里的，不能改；换个名字`,
      `A skill named "${name}" already exists outside the library and cannot be changed; pick another name`,
    );
  // Stays undefined when there is no such skill. The body can't be empty here, so a new skill
  // never counts as unchanged, and an existing empty body is still passed on as an empty before.
  const before = existing?.body.trim();
  if (before === body) same();
  return { kind: 'skill-proposal', name, description, body, ...(before !== undefined && { before }) };
}

export type ProposalRequest = QuestionRequest | BotUpdateRequest | RoutineProposal | ComputerRequest | SkillProposal;

const fieldLabel = (field: string): string =>
  ({
    instructions: mt('职责说明', 'the duties'),
    name: mt('名字', 'the name'),
    label: mt('头衔', 'the title'),
    avatar: mt('头像', 'the avatar'),
  })[field] ?? field;

/**
 * Sorts the trimmed answers into offered options and the owner's own words, and puts the options
 * first. With options yes and no, 'later' and 'yes' give: yes; your owner wrote: "later".
 */
function questionAnswer({ text, options }: QuestionStep, given: unknown): string {
  const answers = (Array.isArray(given) ? given : []).map(textOf).filter(Boolean);
  const chosen = answers.filter((answer) => options.includes(answer)).join(mt('、', ', '));
  const own = answers
    .filter((answer) => !options.includes(answer))
    .map((answer) => mt(`主人自己写：「${answer}」`, `your owner wrote: "${answer}"`));
  // The empty string left when no option was chosen is filtered out, so no stray separator leads
  // the line.
  const answer = [chosen, ...own].filter(Boolean).join(mt('；', '; '));
  return `- ${text} → ${answer || mt('（没选）', '(no answer)')}`;
}

/**
 * The value 'answer' goes with questions and 'apply' with the other kinds; any other choice is
 * read as the owner declining.
 */
export interface ProposalAnswer {
  choice: string;
  /** For each question the chosen options and the owner's own words. */
  answers?: unknown;
}

/** What the model reads once the owner has answered. */
export function proposalAnswerText(
  card: Extract<BotChatCard, { kind: 'question' | 'bot-update' | 'skill-proposal' }>,
  { choice, answers }: ProposalAnswer,
): string {
  if (card.kind === 'question') {
    if (choice !== 'answer') return mt('主人没有回答这个问题。', 'Your owner did not answer the question.');
    // Answers belong to questions by position. A list that is too short gives undefined for the
    // rest, which reads as no answer.
    const given = Array.isArray(answers) ? answers : [];
    return [
      mt('主人回答了：', 'Your owner answered:'),
      ...card.steps.map((step, i) => questionAnswer(step, given[i])),
    ].join('\n');
  }
  const applied = choice === 'apply';
  if (card.kind === 'skill-proposal')
    return applied
      ? mt(
          `主人应用了，技能「${card.name}」已经存好。`,
          `Your owner applied it; the skill "${card.name}" has been saved.`,
        )
      : mt(
          '主人没有存这个技能。别再提同样的。',
          'Your owner did not save this skill. Do not propose the same one again.',
        );
  const field = fieldLabel(card.field);
  return applied
    ? mt(`主人应用了你的提议，${field}已经改好。`, `Your owner applied your proposal; ${field} has been changed.`)
    : mt(`主人没有采用这次修改，${field}保持原样。`, `Your owner did not take this change; ${field} stays as it was.`);
}

/** What the model reads after a secret box; never what was typed. */
export function secretFillNote(outcome: string, { ref, submit }: { ref?: unknown; submit?: boolean } = {}): string {
  // The ref is of unknown type, so only a whole number from 0 up is quoted in the note; 2.5 or a
  // string gives 'that box'.
  const named = Number.isInteger(ref) && (ref as number) >= 0;
  const where = named ? ` [${ref}] 那个框里` : '那个框里';
  const box = named ? `box [${ref}]` : 'that box';
  // Must precede the plain 'filled' case, which would otherwise catch this one and leave out that
  // Enter was pressed.
  if (outcome === 'filled' && submit)
    return mt(
      `主人在${where}填好了（内容你看不到），并按了回车。接着做；要看结果先 browser_read。`,
      `Your owner filled in ${box} (you cannot see what) and pressed Enter. Carry on; browser_read first to see the result.`,
    );
  if (outcome === 'filled')
    return mt(
      `主人在${where}填好了（内容你看不到）。接着做；要看结果先 browser_read。`,
      `Your owner filled in ${box} (you cannot see what). Carry on; browser_read first to see the result.`,
    );
  if (outcome === 'failed')
    return mt(
      '没填进去（页面变了或屏幕不在了）。先 browser_read；还需要的话再对那个框调 browser_type。',
      'It was not filled in (the page changed or the screen is gone). browser_read first; if it is still needed, call browser_type on that box again.',
    );
  // Every outcome other than 'filled' and 'failed' ends here and is told as skipped.
  return mt(
    '主人跳过了，没填。别再请他填这个框；不用它也能做的接着做，做不了的在回复里写清楚。',
    'Your owner skipped it and nothing was filled in. Do not ask for this box again; carry on with what you can do without it, and say clearly in your reply what you could not do.',
  );
}
