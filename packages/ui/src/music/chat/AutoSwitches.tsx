/*
 * Renders toggle buttons that change the options of a conversation about a song. They hold no
 * state: a click writes through `setChatOptions`, and the pressed look is read from the session
 * again.
 */
import { tx } from '@lumivane/core/i18n';
import { Ear, EarOff, WandSparkles } from 'lucide-react';
import { setChatOptions, useSession } from '../../agents/chat/index.ts';
import type { ChatViewProps } from '../../agents/chat-places/index.ts';
import { useChatModel } from '../../agents/composer/index.ts';

/** Below the composer's text, in a conversation about a song: full auto, and whether the model listens. */
export function AutoSwitches({ sessionKey }: ChatViewProps) {
  const offered = useSession(
    sessionKey,
    ({ music, engine, botTools, botEditOnly, botReadOnly }) =>
      music !== undefined && engine !== 'harness' && !botTools && !botEditOnly && !botReadOnly,
  );
  const auto = useSession(sessionKey, (session) => session.auto === true);
  // The defaults differ: a missing `auto` means off, a missing `audio` means on. So the clicks
  // below write `undefined` to go back to the default, and `true` or `false` only to leave it.
  const listens = useSession(sessionKey, (session) => session.audio !== false);
  const hears = useChatModel(sessionKey)?.hears === true;
  // Stands after all the hooks, which React needs in the same number at each rendering.
  if (!offered) return null;
  // Preventing the default of the mouse press keeps the focus in the text being written.
  return (
    <>
      <button
        type="button"
        className="dial mu-auto-switch"
        aria-label={tx('全自动')}
        aria-pressed={auto}
        title={tx('全自动：一句话做完整首歌，中途不再问你')}
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => void setChatOptions(sessionKey, { auto: auto ? undefined : true })}
      >
        <WandSparkles size={14} aria-hidden />
        <span>{tx('全自动')}</span>
      </button>
      {hears && (
        <button
          type="button"
          className="dial mu-auto-switch"
          aria-label={tx('让模型试听')}
          aria-pressed={listens}
          title={tx('让模型试听：每次听诊以后，把两段短音频发给模型的提供方')}
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => void setChatOptions(sessionKey, { audio: listens ? false : undefined })}
        >
          {listens ? <Ear size={14} aria-hidden /> : <EarOff size={14} aria-hidden />}
        </button>
      )}
    </>
  );
}
