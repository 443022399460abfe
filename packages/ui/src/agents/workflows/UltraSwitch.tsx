/*
 * Shows a toggle for the session's `ultra` option, and nothing where the engine is 'harness' or
 * the bot may only edit or read. A click sends the new value to `setChatOptions`, with undefined
 * for off, and the button follows the session, not a state of its own.
 */
import { tx } from '@lumivane/core/i18n';
import { Workflow } from 'lucide-react';
import { setChatOptions, useSession } from '../chat/index.ts';
import type { ChatViewProps } from '../chat-places/index.ts';
import './workflows.css';

/** Turns Ruzov Azir on and off for a conversation. */
export default function UltraSwitch({ sessionKey }: ChatViewProps) {
  const on = useSession(sessionKey, (session) => session.ultra === true);
  const offered = useSession(
    sessionKey,
    ({ engine, botEditOnly, botReadOnly }) => engine !== 'harness' && !botEditOnly && !botReadOnly,
  );
  // Hooks must run in the same order on each render, so this return comes after both.
  if (!offered) return null;
  // Preventing the default of mousedown leaves the focus where it was, for example in a text
  // field. The click still arrives.
  return (
    <button
      type="button"
      className="dial ultra-switch"
      aria-label="Ruzov Azir"
      aria-pressed={on}
      title={tx('Ruzov Azir：让许多 agent 同时做一件大事。更全面，token 用量成倍')}
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => void setChatOptions(sessionKey, { ultra: on ? undefined : true })}
    >
      <Workflow size={14} aria-hidden />
      {on && <span>Ruzov Azir</span>}
    </button>
  );
}
