/*
 * Wraps the shared composer for shell chats. It adds the shell's slash commands to the given
 * suggestions, lets keys browse earlier messages and puts the shell's dials at the end.
 */
import type { KeyboardEvent } from 'react';
import { isComposing } from '../../kit/controls/index.ts';
import { keyName } from '../../kit/shortcuts/index.ts';
import { useSession } from '../chat/index.ts';
import type { EngineBoxProps } from '../chat-places/index.ts';
import { ComposerBox, useDraft } from '../composer/index.ts';
import { useComposerHistory, useHubSlashCommands } from './aids.ts';
import { useShell } from './choice.ts';
import { HubDials } from './HubDials.tsx';

/** The composer with the shell's commands and the earlier messages at hand. */
export function HubBox({ suggestions, ...props }: EngineBoxProps) {
  const { sessionKey } = props;
  // Yields '' for text without a leading slash, so the command lookup sees no change while an
  // ordinary message is typed.
  const slashText = useDraft(sessionKey, ({ text }) => (text.startsWith('/') ? text : ''));
  const shell = useSession(sessionKey, ({ harness }) => harness?.shell);
  const root = useSession(sessionKey, (session) => session.project);
  const commands = useHubSlashCommands(slashText, shell, root);
  const browse = useComposerHistory(sessionKey);
  const running = useSession(sessionKey, (session) => session.running);
  // Without a known shell there are no caps: planning then stays possible, but the extra shortcut
  // is off.
  const caps = useShell(sessionKey)?.caps;
  const hasOwnKey = caps?.alternateSendShortcut === true;
  /** The key by which this shell's own users speak into a running turn. */
  function interject(event: KeyboardEvent): boolean {
    const { altKey, ctrlKey, metaKey } = event;
    // Only Alt+M during a running turn counts, and not while an input method is composing. True
    // means the key is used up, so browse isn't asked.
    if (!running || !hasOwnKey || !altKey || ctrlKey || metaKey || keyName(event) !== 'M' || isComposing(event))
      return false;
    event.preventDefault();
    props.onSend('steer');
    return true;
  }
  // On equal names the given suggestion wins over the shell's command.
  return (
    <ComposerBox
      {...props}
      suggestions={[...suggestions, ...commands.filter(({ name }) => !suggestions.some((own) => own.name === name))]}
      onKey={(event, busy) => interject(event) || browse(event, busy)}
      canPlan={caps?.plan !== false}
      end={<HubDials sessionKey={sessionKey} />}
    />
  );
}
