/*
 * Keeps a queue of requests from outside clients and shows the first as a dialog; while a library
 * is open it also takes turns from the command line. Cards come in through `onAsk` and `pending`,
 * and leave when they are answered here or reported as settled. A turn goes to `receiveTurn`,
 * which imports the real handler on demand and passes on the input that came in early.
 */
import type { CliTurnHandler } from '@lumivane/core/capabilities';
import type { Ask } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type KeyboardEvent, useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { Modal } from '../../kit/controls/index.ts';
import './outside-agents.css';

/** A card comes unannounced: a click or a key that was meant for something else must not answer it. */
const ARMING = 500;

/** Loads the handler with the first turn, and keeps what arrives meanwhile. */
const receiveTurn: CliTurnHandler = (request, reply, setInput) => {
  const early: unknown[] = [];
  setInput((message) => early.push(message));
  import('./cli-turn.ts').then(
    ({ cliTurnHandler }) =>
      cliTurnHandler(request, reply, (input) => {
        setInput(input);
        // The handler's own receiver is installed first and the early messages follow in their
        // order of arrival. Both happen without a pause, so no later message can overtake them.
        for (const message of early) input(message);
      }),
    (error) => reply({ error: cleanErrorText(error) }),
  );
};

/**
 * Refusing works from the start, by a click on its button; allowing and closing wait until the
 * card is armed.
 */
function AskDialog({ card, onAnswer }: { card: Ask; onAnswer: (allow: boolean) => void }) {
  const [armed, setArmed] = useState(false);
  useEffect(() => {
    const timer = setTimeout(setArmed, ARMING, true);
    return () => clearTimeout(timer);
  }, []);
  // Cancels the keys before a button acts on them. Both events are needed because browsers press a
  // button on keydown for Enter and on keyup for Space.
  const swallow = (event: KeyboardEvent) => armed || event.preventDefault();
  const { kind, client, title, detail } = card;
  return (
    <Modal
      title={kind === 'pair' ? title : tx('{client} 想要：{what}', { client, what: title })}
      width={kind === 'pair' ? 420 : 520}
      onClose={() => armed && onAnswer(false)}
    >
      <div onKeyDownCapture={swallow} onKeyUpCapture={swallow}>
        {kind === 'pair' ? <p className="modal-msg">{detail}</p> : <pre className="ext-detail">{detail}</pre>}
        <div className="modal-actions">
          {/* biome-ignore lint/a11y/noAutofocus: Enter gives the safe answer */}
          <button type="button" className="btn s" autoFocus onClick={() => onAnswer(false)}>
            {tx('拒绝')}
          </button>
          <button type="button" className="btn p" aria-disabled={!armed} onClick={() => armed && onAnswer(true)}>
            {tx('允许')}
          </button>
        </div>
      </div>
    </Modal>
  );
}

/** Shows what outside clients ask of the user, one card at a time, and offers this window for their work. */
export function ExtAgentAsk() {
  const ext = useAppStore((app) => app.platform!.extAgents!);
  const hasLibrary = useAppStore((app) => Boolean(app.vault));
  const [cards, setCards] = useState<Ask[]>([]);

  useEffect(() => {
    // The same card can come from `onAsk` and again from `pending`; the id keeps it to one entry.
    const add = (card: Ask) => setCards((known) => (known.some(({ id }) => id === card.id) ? known : [...known, card]));
    const ends = [ext.onAsk(add), ext.onSettled((id) => setCards((known) => known.filter((card) => card.id !== id)))];
    // Asked for after subscribing, so a card that arrives while the answer is on its way is not
    // lost.
    ext.pending().then((open) => open.forEach(add), console.warn);
    return () => {
      for (const end of ends) end();
    };
  }, [ext]);

  useEffect(() => {
    if (!hasLibrary) return;
    // Registered before `ready` is called, so that a turn which follows from it finds its handler.
    // The cleanup withdraws the window when the library closes.
    const end = ext.onCliTurn(receiveTurn);
    ext.ready().catch(() => {});
    return end;
  }, [ext, hasLibrary]);

  const [first] = cards;
  if (!first) return null;
  const answer = (allow: boolean) => {
    // The card goes before the answer has been delivered, and a failure is told in a toast without
    // bringing it back.
    setCards((known) => known.filter((card) => card !== first));
    ext.answer(first.id, allow).catch((error) => useAppStore.getState().showToast(cleanErrorText(error)));
  };
  // The key gives each card a new dialog, and with it a new arming delay. Without it the second
  // card would inherit the armed state of the first.
  return <AskDialog key={first.id} card={first} onAnswer={answer} />;
}
