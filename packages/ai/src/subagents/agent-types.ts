/*
 * Defines what a subagent type is, supplies the built-in ones and turns agent files into more of
 * the same shape. A file's front matter gives the settings and its body the prompt, with tool
 * names and models translated into the terms used here. The resulting definitions are looked up by
 * name, and `createSubagent` reads tools, model, effort and prompt from the one chosen.
 */
import { mt } from '@lumivane/core/i18n';
import { parseFrontMatter } from '../front-matter/index.ts';

/** A type of subagent. */
export interface AgentDef {
  /**
   * `findAgent` compares it exactly, case included, and takes the first match, so the order of the
   * list decides between two types of one name.
   */
  name: string;
  description: string;
  /** Without it, all that a subagent may have. */
  tools?: string[];
  /** `fast`, `inherit`, or a provider and a model joined by a slash. */
  model?: string;
  /**
   * Handed to the context's `model` as written; nothing here checks it.
   */
  effort?: string;
  /**
   * Becomes the last section of the system prompt, after the general rules for subagents.
   */
  prompt?: string;
  /** Changes nothing, whatever its conversation may do. */
  readOnly?: boolean;
  source: 'builtin' | 'library' | 'user' | 'project';
}

/** The names that agent files commonly use for our tools. */
const TOOL_ALIASES = new Map([
  ['read', 'read_file'],
  ['write', 'write_file'],
  ['edit', 'edit_file'],
  ['multiedit', 'edit_file'],
  ['ls', 'list_dir'],
  ['glob', 'glob'],
  ['grep', 'grep'],
  ['bash', 'bash'],
  ['bashoutput', 'bash_output'],
  ['webfetch', 'web_fetch'],
  ['websearch', 'web_search'],
  ['todowrite', 'todo_write'],
  ['skill', 'skill'],
]);

/**
 * Front matter may hold a list where one text is expected: `['a', 'b']` becomes `a, b`, and a
 * missing value becomes an empty string.
 */
const asText = (value: string | string[] = '') => [value].flat().join(', ').trim();

/**
 * A bare model name other than the two fast ones can't be resolved without its provider, so it
 * falls back to `inherit`; `Haiku` gives `fast`, and `provider/model` stays as it is.
 */
function modelOf(written: string): string {
  if (/^(haiku|fast)$/i.test(written)) return 'fast';
  return written.includes('/') ? written : 'inherit';
}

/** Null for a file without front matter or without a description. */
export function parseAgentFile(text: string, fallbackName: string, source: AgentDef['source']): AgentDef | null {
  const file = parseFrontMatter(text);
  if (!file) return null;
  const { data } = file;
  // Whitespace becomes hyphens, so `Code  Reviewer` is stored as `Code-Reviewer`.
  const name = (asText(data.name) || fallbackName.trim()).replace(/\s+/g, '-');
  const [description, model, effort] = [data.description, data.model, data.effort].map(asText);
  if (!name || !description) return null;
  // `Read, Grep my_tool` gives `read_file`, `grep` and `my_tool`: aliases match in any case, and
  // unknown names pass unchanged. Without a `tools` key this stays undefined, whereas an empty
  // list stays a list and so does not mean all tools.
  const tools = (typeof data.tools === 'string' ? data.tools.split(/[,，\s]+/) : data.tools)
    ?.map((tool) => tool.trim())
    .filter(Boolean)
    .map((tool) => TOOL_ALIASES.get(tool.toLowerCase()) ?? tool);
  const prompt = file.body.trim();
  // Empty settings are left out rather than stored as empty strings, since `createSubagent`
  // chooses the model with `??`, which would not skip an empty one.
  return {
    name,
    description,
    ...(tools && { tools }),
    ...(model && { model: modelOf(model) }),
    ...(effort && { effort }),
    ...(prompt && { prompt }),
    source,
  };
}

/**
 * A function, so that `mt` picks the language at each call and not once at loading. `findAgent`
 * falls back to `general` when no name is given, so that entry must keep its name.
 */
export const BUILTIN_AGENTS = (): AgentDef[] => [
  {
    name: 'general',
    source: 'builtin',
    description: mt(
      '能读、能改、能运行命令。用来独立完成一件要好几步的事。',
      'Reads, edits and runs commands. For a self-contained job of several steps.',
    ),
    prompt: mt(
      `把任务完整做完，不多做。改动之前先读相关的内容，改完用最有针对性的检查验证。
报告里写：结果是什么；改了哪些文件，各改了什么；怎么验证的，结果如何；还有什么没做成，为什么。`,
      `Do the task completely, and no more than the task. Read before you change, and verify with the most specific check there is.
Report: the outcome; each file you changed and how; how you verified it and with what result; anything you could not do, and why.`,
    ),
  },
  {
    name: 'explore',
    source: 'builtin',
    readOnly: true,
    description: mt(
      '只读。在很多文件或资料里查找、弄清一件事是怎么回事，只带回结论和出处。说明要查得多细。',
      'Read-only. Searches many files or sources to find something or to learn how it works, and brings back only the answer and where it stands. Say how thorough to be.',
    ),
    prompt: mt(
      `你的工作是查清楚，不是动手改。
- 先广后深：先用搜索找到可能的位置，再只读要紧的部分。互不依赖的搜索和读取放在同一条回复里。
- 一种叫法没找到，就换同义词、别的命名方式和别的位置再找，然后才能说“没有”。
- 问题答得上来就停，除非任务要求找全。
报告里先给答案，再给依据：每一条都写明出处（文件写成 路径:行号，资料写明页码），只引用非看不可的几行。分清哪些是亲眼看到的，哪些是推测；没找到的，写明找过哪里。`,
      `Your job is to find out, not to change.
- Go wide, then deep: search for the likely places first, then read only the parts that matter. Put searches and reads that do not depend on each other into one reply.
- When one term finds nothing, try synonyms, other naming styles and other places before you say that it is not there.
- Stop once you can answer, unless the task asks for every occurrence.
Report the answer first, then the evidence, each point with its place (path:line for files, the page for sources), quoting only the few lines that must be seen. Keep what you saw apart from what you infer; for what you did not find, say where you looked.`,
    ),
  },
  {
    name: 'plan',
    source: 'builtin',
    readOnly: true,
    description: mt(
      '只读。研究现状，设计出可以照着做的方案：步骤、要改的文件、风险和验证办法。',
      'Read-only. Studies how things stand and designs a plan that can be followed: steps, files to change, risks and how to verify.',
    ),
    prompt: mt(
      `你的工作是设计方案，别人会照着它做。
- 先读要改的地方、用到它的地方，和已有的类似做法。方案里提到的文件和函数，都必须是你确认过的。
- 选能完整解决问题的最简单的做法，沿用已有的东西和约定。只推荐一个方案；确实有取舍时，用一句话说为什么不选另一个。
报告里写：做法和理由；按顺序的步骤，每一步改哪个文件的哪里；容易出错的地方；怎么验证；只有用户才能决定的问题。不要写出完整的实现。`,
      `Your job is to design a plan that somebody else will follow.
- First read what is to change, what uses it, and how similar things are already done. Every file and function in your plan must be one that you have checked.
- Choose the simplest approach that fully solves the problem, reusing what exists and following its conventions. Recommend one; where there is a real trade-off, say in a sentence why not the other.
Report: the approach and why; the steps in order, each with its file and place; what could go wrong; how to verify; questions that only the user can decide. Do not write out the implementation.`,
    ),
  },
];
