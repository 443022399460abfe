/*
 * Shows who leads a chat that a bot started, and lets the user take it over or hand it back.
 * `look` asks the platform for the present state on mount and at each focus; a click asks through
 * the same function with a wish added. When the answer says that the user leads, the session's bot
 * limits are lifted, sent on and saved.
 */
import { tx } from '@lumivane/core/i18n';
import { Bot } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { defaultPerm, patchSession, saveChat, sendConfig, sessionOf, splitKey, useSession } from '../../chat/index.ts';
import { attempt } from '../../composer/index.ts';

/** The bot's limits are no limits of the user. The bot's next turn brings them back. */
async function liftLimits(key: string): Promise<void> {
  // The permission kept in `botPrevPerm` comes first, then the session's present one, then the
  // default. `botPrevPerm` is cleared with the same patch, so a second call leaves `perm` as it
  // is.
  const { botPrevPerm, perm = defaultPerm.get() } = sessionOf(key);
  const own = { perm: botPrevPerm ?? perm, botPrevPerm: undefined };
  // The patch has to come before the two calls below: they get only the key, not the new values.
  patchSession(key, { ...own, botReadOnly: undefined, botEditOnly: undefined, botTools: undefined });
  await sendConfig(key);
  await saveChat(key);
}

/** On a chat that a bot started: whether the bot or the user leads it. Whose it is only the main process knows. */
export function BotHandBackButton({ sessionKey }: { sessionKey: string }) {
  const owner = useSession(sessionKey, (session) => session.botOwner) as { botId: string; chatId: string } | undefined;
  const limits = useSession(sessionKey, ({ botReadOnly, botEditOnly }) => {
    if (botReadOnly) return tx('只读');
    return botEditOnly ? tx('只改文件') : '';
  });
  // Undefined over a remote connection, which hides the button there.
  const ask = useAppStore(({ platform }) => (platform?.viaRemote ? undefined : platform?.bots?.vibeOwner));
  const [human, setHuman] = useState<boolean>();
  const { chatId } = splitKey(sessionKey);

  // A failed question ends as `undefined`, just like a chat without an owner: the button
  // disappears rather than show a state that nobody confirmed.
  const look = useCallback(() => {
    if (!owner || !ask) return setHuman(undefined);
    ask(owner, chatId).then(setHuman, () => setHuman(undefined));
  }, [ask, owner, chatId]);
  useEffect(() => {
    look();
    window.addEventListener('focus', look);
    return () => window.removeEventListener('focus', look);
  }, [look]);

  if (!owner || !ask || human === undefined) return null;
  const change = async () => {
    // The third argument makes this a request for change; `look` leaves it out and only asks. What
    // counts afterwards is the answer, not the wish, so limits stay in place if the takeover was
    // not granted.
    const now = await ask(owner, chatId, !human);
    if (now) await liftLimits(sessionKey);
    setHuman(now);
  };
  return (
    <>
      {limits && <small>{limits}</small>}
      <button
        type="button"
        className="btn s"
        title={
          human
            ? tx('你接手了这段对话，Bot 现在不能用它。交还以后它能接着做')
            : tx('这段对话是 Bot 开的，只能做你答应过它的事。接手以后照你自己的权限来')
        }
        onClick={() => void attempt(change)}
      >
        <Bot size={14} aria-hidden />
        {human ? tx('交还给 Bot') : tx('由我接手')}
      </button>
    </>
  );
}
