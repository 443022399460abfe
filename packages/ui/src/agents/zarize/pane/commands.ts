/*
 * Holds the built-in slash commands and gives the ones a chat offers at the moment. The `when`
 * conditions read the session by its key at the time they are called, so the list can change as
 * the chat goes on. Running a command either acts on the app, such as opening a pane or a dialog,
 * or sends a prompt through sendDraft. In the latter case the thread can show the short command
 * while the model gets the full instructions.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { openSettings } from '../../../frame/app/index.ts';
import { isHubChat, sessionOf, setChatOptions } from '../../chat/index.ts';
import { chatPlaces, offeredFor, type SlashCommand } from '../../chat-places/index.ts';
import { openContextInspector } from '../../thread/index.ts';
import { exportChat, startChat } from '../actions.ts';
import { askToRename } from '../chat-menu.tsx';
import { searchChats } from '../list/search.ts';
import { canHaveSideChats, isEmptyChat, openSideChat, switchSideChatKind } from '../side-chats/side-chats.ts';
import { sendDraft } from './send.ts';

const hasBegun = (key: string) => !isEmptyChat(sessionOf(key));
/** An outside shell has commands of its own for its context. */
const hasOwnContext = (key: string) => hasBegun(key) && !isHubChat(sessionOf(key));
const isMain = (key: string) => !sessionOf(key).side;
/**
 * What is `shown` also returns to the composer if sending fails, so `/review` comes back as the
 * command and not as its long prompt.
 */
const send = (key: string, text: string, shown = text) => sendDraft(key, { text, attachments: [] }, 'followUp', shown);
const withWish = (prompt: string, wish: string) =>
  wish ? `${prompt}\n\n${mt('补充要求：', 'In particular: ')}${wish}` : prompt;

/**
 * Without a question this only opens the side chat. A side chat that has no `sideBase` is switched
 * first; the switch may answer with another key, which then has to be used for sending.
 */
async function askOnTheSide(parent: string, question: string): Promise<void> {
  let side = await openSideChat(parent);
  if (!side || !question) return;
  if (!sessionOf(side).sideBase) side = (await switchSideChatKind(side, true)) ?? side;
  send(side, question);
}

const BUILT_IN: SlashCommand[] = [
  { name: 'new', desc: () => tx('在这个项目里开一段新聊天'), when: isMain, run: () => startChat() },
  {
    name: 'plan',
    desc: () => tx('先出方案，批准后再动手：/plan 要做的事'),
    takesText: true,
    // Pi has a command of this name.
    when: (key) => sessionOf(key).engine !== 'pro',
    // The permission is awaited before the words go out, so that the turn starts in plan mode.
    // Without words only the mode changes.
    async run(key, text) {
      await setChatOptions(key, { perm: 'plan' });
      if (text) send(key, text);
    },
  },
  {
    name: 'review',
    desc: () => tx('审查还没提交的改动'),
    takesText: true,
    // The user's words are appended to the prompt as a further wish. The trim makes a bare call
    // show as "/review" without a trailing space.
    run(key, text) {
      const prompt = mt(
        '审查这个项目里还没提交的改动（git status、git diff；不是 git 仓库就审查这段对话里改过的文件）。读懂改动周围的代码再下结论。按严重程度列出真正的问题，每条写明文件、行号、什么情况下会出错；没有问题就直说。不要改任何文件。',
        'Review the uncommitted changes in this project (git status, git diff; if it is no git repository, the files changed in this conversation). Read the code around each change before judging it. List real problems by severity, each with file, line and the case in which it goes wrong; say so if there are none. Do not change any file.',
      );
      send(key, withWish(prompt, text), `/review ${text}`.trim());
    },
  },
  {
    name: 'side',
    desc: () => tx('在旁边问一句，不打扰主对话：/side 问题'),
    takesText: true,
    when: (key) => canHaveSideChats(sessionOf(key)),
    run: askOnTheSide,
  },
  {
    name: 'compact',
    desc: () => tx('把前面的对话压缩成摘要，腾出上下文'),
    takesText: true,
    when: (key) => hasOwnContext(key) && sessionOf(key).vibeMode !== 'bare',
    run(key, text) {
      // Two routes: the command itself is sent as the message, or a prompt asks the model to call
      // the tool while the thread still shows the command.
      const { engine, tiered } = sessionOf(key);
      const command = `/compact ${text}`.trim();
      // These carry it out themselves, and have no such tool.
      if (engine === 'pro' || tiered) return void send(key, command);
      const prompt = mt(
        '现在调用 compact_context 压缩这段对话，然后用一句话确认，不要做别的。',
        'Call compact_context now to compact this conversation, then confirm in one sentence and do nothing else.',
      );
      send(key, withWish(prompt, text), command);
    },
  },
  {
    name: 'context',
    desc: () => tx('看看模型现在读到了什么'),
    when: hasOwnContext,
    run: (key) => openContextInspector(key),
  },
  { name: 'search', desc: () => tx('搜索对话'), when: isMain, run: searchChats },
  {
    name: 'rename',
    desc: () => tx('给这段对话改名：/rename 新名字'),
    takesText: true,
    when: hasBegun,
    // A title given with the command is set at once; without one, a dialog opens with the present
    // title, or empty if there is none.
    run: (key, title) => (title ? setChatOptions(key, { title }) : askToRename(key, sessionOf(key).title ?? '')),
  },
  { name: 'export', desc: () => tx('导出为 Markdown'), when: hasBegun, run: exportChat },
  { name: 'permissions', desc: () => tx('哪些操作总是允许、询问或禁止'), run: () => openSettings('zarize') },
];

/** The commands that fit a conversation as it is now. */
export const commandsFor = (key: string): SlashCommand[] => offeredFor(key, [...BUILT_IN, ...chatPlaces.slashCommands]);
