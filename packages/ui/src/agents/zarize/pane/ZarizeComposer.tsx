/*
 * Draws the foot of a chat: warnings and status bars on top, then the text box, then a row for
 * folder, engine and context. Only the session key is handed down; the pieces look up the session,
 * the draft and the engine by it. What is sent from the box goes one of three ways: a slash
 * command is run, a lacking model opens the settings, and other words are taken out of the draft
 * and given to sendDraft. Whoever may not operate the chat gets a notice in place of all this.
 */
import { tx } from '@lumivane/core/i18n';
import { TriangleAlert } from 'lucide-react';
import { openSettings, useMayDo } from '../../../frame/app/index.ts';
import { useSession } from '../../chat/index.ts';
import type { SlashCommand, SlashItem } from '../../chat-places/index.ts';
import {
  attempt,
  ChatViews,
  ComposerBox,
  ContextRing,
  draftOf,
  EffortPicker,
  EndedWorkBar,
  EnginePicker,
  goOnHint,
  LookingOnly,
  ModelPicker,
  PermPicker,
  parseSlash,
  QueueBar,
  RewindUndoBar,
  returnDraft,
  type SendMode,
  setDraftText,
  takeDraft,
  Underway,
  useChatEngine,
  useDraft,
  useSlashItems,
} from '../../composer/index.ts';
import { BgTaskBar, openContextInspector } from '../../thread/index.ts';
import { chooseFolderFor } from '../actions.ts';
import { useMissingFolders } from '../list/folder-facts.ts';
import { commandsFor } from './commands.ts';
import { FolderPicker } from './FolderPicker.tsx';
import { sendDraft } from './send.ts';
import { useHasNoModel } from './Welcome.tsx';

/**
 * Has no state and can't be dismissed: it goes away once the condition that drew it in the parent
 * no longer holds.
 */
function Warning({ text, action, run }: { text: string; action: string; run: () => unknown }) {
  return (
    <div className="vibe-warning" role="alert">
      <TriangleAlert size={14} aria-hidden />
      <span>{text}</span>
      <button type="button" className="dial" onClick={() => void attempt(run)}>
        {action}
      </button>
    </div>
  );
}

/** What keeps the conversation from going on. */
function Warnings({ sessionKey }: { sessionKey: string }) {
  const project = useSession(sessionKey, (session) => session.project);
  // The model warning waits for a first message, so an empty chat doesn't show it here.
  const begun = useSession(sessionKey, (session) => session.messages.length > 0);
  const noModel = useHasNoModel(sessionKey);
  // The hook has to run on every render, so a chat without a project passes an empty list instead
  // of skipping the call.
  const [missing] = useMissingFolders(project ? [project] : []);
  return (
    <>
      {missing && (
        <Warning
          text={tx('这台电脑上没有 {path}', { path: missing })}
          action={tx('选择文件夹…')}
          run={() => chooseFolderFor(sessionKey)}
        />
      )}
      {noModel && begun && (
        <Warning text={tx('还没有可用的模型')} action={tx('设置模型')} run={() => openSettings('ai')} />
      )}
    </>
  );
}

/** Attachments stay in the composer. */
async function runCommand(key: string, command: SlashCommand, rest: string): Promise<void> {
  // Read before the box is cleared, so that a failed command can put the words back. Clearing
  // comes before the await, so words typed while the command runs aren't wiped.
  const { text } = draftOf(key);
  setDraftText(key, '');
  if (!(await attempt(() => command.run(key, rest)))) returnDraft(key, { text, attachments: [] });
}

/**
 * A known command that takes no text runs at once. Anything else is written into the box to be
 * completed: picking `plan` leaves "/plan " there, while picking `export` after typing "/exp" runs
 * it, and "/exp" comes back if it fails.
 */
function pick(key: string, { name }: SlashItem): void {
  const command = commandsFor(key).find((each) => each.name === name);
  if (command && !command.takesText) void runCommand(key, command, '');
  else setDraftText(key, `/${name} `);
}

function Box({ sessionKey }: { sessionKey: string }) {
  // Stays '' while ordinary words are typed, so the suggestions below only get text that begins
  // with a slash.
  const slashText = useDraft(sessionKey, ({ text }) => (text.startsWith('/') ? text : ''));
  const project = useSession(sessionKey, (session) => session.project);
  const running = useSession(sessionKey, (session) => session.running);
  const onAuto = useSession(sessionKey, ({ autoRun }) => autoRun?.state === 'running');
  const noModel = useHasNoModel(sessionKey);
  const { views } = useChatEngine(sessionKey);
  // The commands are gathered only when there is slash text to match them against.
  const suggestions = useSlashItems(slashText, project, sessionKey, slashText ? commandsFor(sessionKey) : [], !views);
  // An engine with views of its own may bring its own box; it must take the same props as
  // ComposerBox.
  const EngineBox = views?.box ?? ComposerBox;

  // Commands are looked for before the model is checked, so that `/new` or `/permissions` works
  // without one. The draft is taken only in the last branch: when the settings open instead, the
  // words stay in the box.
  const send = (mode: SendMode) => {
    const called = parseSlash(draftOf(sessionKey).text, commandsFor(sessionKey));
    if (called) void runCommand(sessionKey, called.command, called.rest);
    else if (noModel) openSettings('ai');
    else sendDraft(sessionKey, takeDraft(sessionKey), mode);
  };
  // Seen only while a turn is running; an automatic run takes precedence over the usual hint.
  const toGoOn = onAuto ? tx('全自动进行中') : goOnHint();
  const placeholder = running ? toGoOn : tx('想做什么都可以说，输入 / 看命令');
  return (
    <EngineBox
      sessionKey={sessionKey}
      placeholder={placeholder}
      suggestions={suggestions}
      onPick={(item) => pick(sessionKey, item)}
      onSend={send}
      start={
        <>
          <PermPicker sessionKey={sessionKey} />
          <ChatViews place="control" sessionKey={sessionKey} />
        </>
      }
      end={
        <>
          <ModelPicker sessionKey={sessionKey} />
          <EffortPicker sessionKey={sessionKey} />
        </>
      }
    />
  );
}

/** The composer of a Zarize chat, with the lines above it and the folder, engine and context below. */
export function ZarizeComposer({ sessionKey }: { sessionKey: string }) {
  // Called before the early return below, because hooks must run in the same order whether or not
  // the user may operate the chat.
  const { views } = useChatEngine(sessionKey);
  if (!useMayDo('operate'))
    return (
      <div className="vibe-foot">
        <LookingOnly />
      </div>
    );
  return (
    <div className="vibe-foot">
      <Warnings sessionKey={sessionKey} />
      <ChatViews place="bar" sessionKey={sessionKey} />
      {views && <views.bar sessionKey={sessionKey} />}
      <EndedWorkBar sessionKey={sessionKey} />
      <RewindUndoBar sessionKey={sessionKey} />
      <BgTaskBar sessionKey={sessionKey} />
      <QueueBar sessionKey={sessionKey} />
      <Underway sessionKey={sessionKey} />
      <Box sessionKey={sessionKey} />
      <div className="vibe-where">
        <FolderPicker sessionKey={sessionKey} />
        <EnginePicker sessionKey={sessionKey} />
        {views ? (
          <views.meter sessionKey={sessionKey} />
        ) : (
          <ContextRing sessionKey={sessionKey} onOpen={() => openContextInspector(sessionKey)} />
        )}
      </div>
    </div>
  );
}
