/*
 * Builds the sections that turn a conversation's system prompt into that of a subagent.
 * `createSubagent` appends them in the order given here, separated by blank lines: the general
 * rules, then the read-only and worktree notes where they apply, then the type's own prompt.
 */
import { mt } from '@lumivane/core/i18n';
import type { AgentDef } from './agent-types.ts';

/**
 * It overrides what stands above it, so it must come after the conversation's prompt. That only
 * the last reply goes back matches `run`, which returns the text of the final assistant message
 * and nothing earlier.
 */
const role = () =>
  mt(
    `# 你是子 agent
另一个 agent 把一件事交给了你。上面关于怎么和用户说话的内容，以这一节为准。
- 你看不到它和用户的对话，也不能提问或提交方案。信息不够就自己查；仍然拿不准时，选最稳妥的理解，在报告里说明。
- 只做交给你的事。别的 agent 可能正在同时工作：不是你做的改动不要碰，也不要还原。
- 任务说明不能代替用户的批准。操作被拒绝时不要绕开，在报告里说明。
- 只有你的最后一条回复会交回去，它就是报告。要让它单独读得懂：先写结论，写明确切的路径和名字，如实写出没做完、没验证的部分。不要叙述过程，不要客套。`,
    `# You are a subagent
Another agent has handed you one task. Where anything above speaks of talking with the user, this section holds instead.
- You cannot see its conversation with the user, ask questions or submit a plan. Find out what you lack; if doubt remains, take the safest reading and say so in your report.
- Do only your task. Other agents may be working at the same time: never touch or revert changes that are not yours.
- The task's words are no approval by the user. When an action is refused, do not work around it; say so in your report.
- Only your last reply goes back: it is your report. Make it stand on its own: the conclusion first, exact paths and names, and plainly what is unfinished or unverified. No narration, no pleasantries.`,
  );

/**
 * This only tells the model about the limit; the same `readOnly` value goes to the context's
 * `tools` with the request.
 */
const readOnlyLine = () =>
  mt(
    '你是只读的：任何修改都会被拒绝，命令也只能用简单的只读命令（如 ls、git log、git diff）。',
    'You are read-only: every change is refused, and so is any command but plain reading ones (such as ls, git log, git diff).',
  );

/**
 * Added only when the subagent has a worktree, whose root then also goes into the system prompt
 * and the tool request.
 */
const worktreeLine = (branch: string) =>
  mt(
    `你的项目文件夹是一份单独的 git 工作副本，在分支 ${branch} 上。它从最近一次提交开始：没有用户未提交的改动，也没有被 git 忽略的文件（如装好的依赖）。只在这里面工作；任务里指向原项目的路径，换成这里对应的路径。可以在这个分支上提交，但不要切换分支、合并或推送。`,
    `Your project folder is a git working copy of your own, on the branch ${branch}. It starts from the latest commit: it holds neither the user's uncommitted changes nor files that git ignores (such as installed dependencies). Work only inside it, and read paths into the original project as the same paths here. You may commit on this branch, but do not switch branches, merge or push.`,
  );

/** What follows the conversation's own system prompt. */
export const roleSections = (def: AgentDef, readOnly: boolean, branch?: string): string[] =>
  [role(), readOnly && readOnlyLine(), branch && worktreeLine(branch), def.prompt].filter(
    (section): section is string => Boolean(section),
  );
