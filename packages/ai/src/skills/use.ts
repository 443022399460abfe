import { mt, tx } from '@lumivane/core/i18n';
import { SKILL_TOOL } from '../plan/index.ts';
import { parameters, text } from '../tool-schema/index.ts';
import { SKILL_FILE, type Skill, type SkillIo } from './catalog.ts';

const MAX_LISTED_FILES = 60;
const MAX_VISITED_FOLDERS = 40;
const MAX_FILE_LENGTH = 60_000;
const MAX_DESCRIPTION_LENGTH = 500;

export interface SkillCall {
  name: string;
  file?: string;
}

/** Breadth first, so that one large folder does not crowd out the files at the top. */
async function filesOf(io: SkillIo, { dir }: Skill): Promise<string[]> {
  const files: string[] = [];
  const folders = [''];
  for (const folder of folders) {
    const entries = await io.list(`${dir}/${folder}`).catch(() => []);
    for (const entry of entries.toSorted((a, b) => a.name.localeCompare(b.name))) {
      const path = folder + entry.name;
      if (/^(\.|node_modules$|__pycache__$)/.test(entry.name) || path === SKILL_FILE) continue;
      if (!entry.dir) files.push(path);
      else if (folders.length < MAX_VISITED_FOLDERS) folders.push(`${path}/`);
    }
    if (files.length >= MAX_LISTED_FILES) break;
  }
  return files.slice(0, MAX_LISTED_FILES);
}

/** A skill's text for the model. `scripts` says that the model can run commands. */
export async function skillBlock(io: SkillIo, skill: Skill, scripts = true): Promise<string> {
  const block = `<skill name="${skill.name}">\n${skill.instructions}\n</skill>`;
  const files = await filesOf(io, skill);
  if (files.length === 0) return block;
  const list = files.join(mt('、', ', ')) + (files.length === MAX_LISTED_FILES ? ' …' : '');
  const running = scripts
    ? mt('；脚本可以用 bash 按绝对路径运行', '; scripts can be run with bash by absolute path')
    : '';
  return `${block}\n\n${mt(
    `这个技能的文件夹（${skill.dir}）里还有：${list}\n说明里提到的参考资料用 skill 工具加 file 参数读（相对这个文件夹的路径）${running}。`,
    `The skill's folder (${skill.dir}) also contains: ${list}\nRead the references the instructions mention with the skill tool and its file parameter (a path relative to this folder)${running}.`,
  )}`;
}

/** The skill that a name means, also one with a slash before it. */
export function findSkill(skills: readonly Skill[], given: string): Skill | undefined {
  const wanted = nameIn(given);
  return (
    skills.find(({ name }) => name === wanted) ?? skills.find(({ name }) => name.toLowerCase() === wanted.toLowerCase())
  );
}

const nameIn = (given: string): string => given.trim().replace(/^\//, '').trim();

async function skillFile(io: SkillIo, { name, dir }: Skill, file: string): Promise<string> {
  const path = file.replace(/^\.?\//, '');
  if (path.split(/[/\\]/).includes('..'))
    throw new Error(mt('file 只能是技能文件夹里的文件', 'file must be inside the skill folder'));
  const content = await io.read(`${dir}/${path}`, dir);
  if (content === null)
    throw new Error(mt(`技能「${name}」的文件夹里没有 ${path}`, `The folder of skill "${name}" has no ${path}`));
  if (content.length <= MAX_FILE_LENGTH) return content;
  const note = mt('…（文件太长，只给了前面一部分）', '…(file too long; only the beginning is shown)');
  return `${content.slice(0, MAX_FILE_LENGTH).toWellFormed()}\n${note}`;
}

/** The `skill` tool: a skill's instructions, or one file of its folder. */
export async function runSkill(io: SkillIo, skills: readonly Skill[], call: SkillCall, scripts = true) {
  const wanted = nameIn(call.name);
  const skill = findSkill(skills, wanted);
  if (skill) return call.file ? skillFile(io, skill, call.file) : skillBlock(io, skill, scripts);
  const names = skills.map(({ name }) => name);
  throw new Error(
    mt(
      `没有叫「${wanted}」的技能。可用的：${names.join('、') || '没有'}`,
      `There is no skill named "${wanted}". Available: ${names.join(', ') || 'none'}`,
    ),
  );
}

function parseCall(skills: readonly Skill[], message: string) {
  const [, typed, words] = /^\/([^\s/]+)(?:\s+(.*))?$/s.exec(message.trim()) ?? [];
  const skill = typed && findSkill(skills, typed);
  return skill ? { skill, words } : null;
}

const spelled = (name: string, words?: string) => (words ? `/${name} ${words}` : `/${name}`);

/** What the model gets for a message like `/name more words`; null when that names no skill. */
export async function expandSkillCommand(io: SkillIo, skills: readonly Skill[], message: string, scripts = true) {
  const call = parseCall(skills, message);
  if (!call) return null;
  const { skill, words } = call;
  const { name } = skill;
  const opening = mt(
    `用户用 /${name} 调用了技能「${name}」，照着下面的说明做。`,
    `The user invoked the skill "${name}" with /${name}; follow the instructions below.`,
  );
  const addition = words ? `\n${mt('用户的补充：', 'The user adds: ')}${words}` : '';
  return `${opening}${addition}\n\n${await skillBlock(io, skill, scripts)}`;
}

/** In either language, as that of the interface may have changed since. */
const EXPANDED = [
  /^用户用 \/(.+?) 调用了技能「.+?」，照着下面的说明做。(?:\n用户的补充：(.+?))?\n\n<skill/s,
  /^The user invoked the skill ".+?" with \/(.+?); follow the instructions below\.(?:\nThe user adds: (.+?))?\n\n<skill/s,
];

/** The call `/name more words` for what the model got in its place; any other text stays as it is. */
export function withoutSkill(text: string): string {
  const [, name, words] = EXPANDED.map((form) => form.exec(text)).find(Boolean) ?? [];
  return name ? spelled(name, words) : text;
}

/** A message as `withoutSkill` gives it back. */
export function spellCall(skills: readonly Skill[], message: string): string {
  const call = parseCall(skills, message);
  return call ? spelled(call.skill.name, call.words) : message;
}

/** The declaration of the `skill` tool, which lists these skills. */
export const SKILL_DECL = (skills: readonly Skill[]) => ({
  name: SKILL_TOOL,
  label: tx('技能'),
  hint: tx('按需读入已安装技能的说明'),
  description: [
    mt(
      '读入一个技能：用户为某一类任务准备的说明。任务和下面某个技能的描述相符时，动手之前先读入它，然后照着做。已经以 <skill> 出现在对话里的不用再读。可用的技能：',
      'Load a skill: instructions that the user keeps for a kind of task. When a task fits the description of a skill below, load it before you start, then follow it. One that already stands in the conversation as <skill> need not be loaded again. Available skills:',
    ),
    ...skills.map(
      ({ name, description }) => `- ${name}: ${description.slice(0, MAX_DESCRIPTION_LENGTH).toWellFormed()}`,
    ),
  ].join('\n'),
  parameters: parameters(
    { name: text(mt('技能的名字', "The skill's name")) },
    {
      file: text(
        mt(
          '改为读技能文件夹里的这个文件（相对路径）',
          "Read this file of the skill's folder instead (a relative path)",
        ),
      ),
    },
  ),
});
