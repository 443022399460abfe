/*
 * Draws two cards for which the owner has to act on a bot's screen: one asks for help with a task
 * there, the other for a value to be typed into a web page. Both read from the bots store whether
 * the screen is held here and choose their buttons by it. Taking the screen and filling in a value
 * are requests of their own, apart from the answer that closes a card, so each card joins two busy
 * flags into one.
 */
import { BOT_MAX } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { useRef, useState } from 'react';
import { ExactText } from '../../agents/thread/index.ts';
import { isSendKey, useAppStore } from '../../frame/app/index.ts';
import { ScreenThumb, useHoldFlag } from '../screen/index.ts';
import { askBots, botErrorText, canUseScreens, isHeldHere, secretFor, useBotsStore } from '../store/index.ts';
import { openScreenView } from '../watching.ts';
import { refusalText, useCardAnswer } from './answering.ts';
import { Main, Plain, useBotName, type ViewProps, Waiting } from './Waiting.tsx';

/**
 * Used only when the card brings no task text. A `why` that is not listed falls back to a general
 * sentence.
 */
const REASONS: Record<string, () => string> = {
  login: () => tx('要你在它的屏幕上登录'),
  captcha: () => tx('要你在它的屏幕上过一下人机验证'),
  '2fa': () => tx('要你在它的屏幕上输入验证码'),
};

const useIsHeldHere = (botId: string): boolean => useBotsStore((bots) => isHeldHere(bots, bots.screens[botId]));

/** The bot asks its owner to do something on its screen. */
export function ComputerCard({ botId, card, docked }: ViewProps<'computer'>) {
  const [answering, answer] = useCardAnswer(card);
  const [taking, setTaking] = useState(false);
  const isHeld = useIsHeldHere(botId);
  const name = useBotName(botId);
  const canTake = canUseScreens();
  const open = () => openScreenView(botId);
  // The view opens only once the request has gone through; a failure shows a toast and leaves it
  // closed. The catch swallows the error, so the busy flag is reset either way.
  async function take(): Promise<void> {
    setTaking(true);
    try {
      await askBots('screen.take', { botId });
      open();
    } catch (error) {
      useAppStore.getState().showToast(botErrorText(error));
    }
    setTaking(false);
  }
  // While the screen can still be taken, taking it is the main button and "done" a plain one. Once
  // it is held, or where screens can't be used, "done" becomes the main button, so it is there in
  // each case.
  const mayTake = canTake && !isHeld;
  return (
    <Waiting
      card={card}
      title={tx('{name} 要你帮一下手', { name })}
      busy={answering || taking}
      docked={docked}
      actions={
        <>
          <Plain label={tx('跳过这一步')} run={() => answer('skipped')} />
          {mayTake && <Plain label={tx('完成')} run={() => answer('done')} />}
          {mayTake ? <Main label={tx('接管')} run={take} /> : <Main label={tx('完成')} run={() => answer('done')} />}
        </>
      }
    >
      <p>
        <ExactText text={card.task || (REASONS[card.why]?.() ?? tx('要你在它的屏幕上操作一下'))} prose />
      </p>
      <ScreenThumb botId={botId} onOpen={open} flag={useHoldFlag(botId)} />
      {!canTake && <p className="chat-note">{tx('要接管屏幕，请到电脑上。')}</p>}
    </Waiting>
  );
}

/** The owner types what the bot must not see. It stays in the field until it is sent, and nowhere after. */
export function SecretCard({ botId, card, docked }: ViewProps<'secret'>) {
  const [answering, answer] = useCardAnswer(card);
  const [filling, setFilling] = useState(false);
  const [error, setError] = useState('');
  // The input is uncontrolled, and state learns only whether it is empty, which is enough to
  // disable the buttons. The typed value itself stays out of React state.
  const [isEmpty, setEmpty] = useState(true);
  const field = useRef<HTMLInputElement>(null);
  const name = useBotName(botId);
  // Undefined where no way to fill is offered; the card then draws no input and tells the owner to
  // use the computer.
  const secret = secretFor(botId);
  const isHeld = useIsHeldHere(botId);
  // Renamed because `field` is already the ref to the input.
  const { site, field: box } = card;
  // Someone is working on the screen, so the input goes away. If it is held here, the owner fills
  // the page there and presses "done"; if not, skipping is the only button left.
  const isHuman = card.status === 'human';

  // `submit` is true for the button that also presses Enter on the page. The send key in this
  // input passes false, so it fills the box and goes no further.
  async function fill(submit: boolean): Promise<void> {
    const { value = '' } = field.current ?? {};
    // The send key bypasses the disabled buttons, so an empty value or a fill still under way has
    // to be stopped here too.
    if (!secret || !value || filling) return;
    setFilling(true);
    setError('');
    try {
      const result = (await secret(botId, card.id, value, submit)) as { ok: boolean; why?: string; filled?: boolean };
      // A refusal comes back as a result, not as a thrown error, and leaves the text in place for
      // another try. Only success wipes the input; the ref may be null by then if the card has
      // changed or gone.
      if (!result.ok) setError(refusalText(result.why));
      else if (field.current) field.current.value = '';
    } catch (failure) {
      // A request that throws ends up here, and its message appears on the card itself, not in a
      // toast.
      setError(botErrorText(failure));
    }
    setFilling(false);
  }
  const label = box || tx('密码或验证码');
  // The same test decides on the input and on both fill buttons, so neither appears without the
  // other.
  const canFill = secret !== undefined && !isHuman;
  return (
    <Waiting
      card={card}
      title={
        box
          ? tx('{name} 要你在 {site} 填「{field}」', { name, site, field: box })
          : tx('{name} 要你在 {site} 填一个框', { name, site })
      }
      busy={answering || filling}
      error={error}
      docked={docked}
      actions={
        <>
          <Plain label={tx('跳过这一步')} run={() => answer('skipped')} />
          {isHuman && isHeld && (
            <>
              <Plain label={tx('打开电脑')} run={() => openScreenView(botId)} />
              <Main label={tx('完成')} run={() => answer('done')} />
            </>
          )}
          {canFill && (
            <>
              <Plain label={tx('填好并按回车')} disabled={isEmpty} run={() => fill(true)} />
              <Main label={tx('填好')} disabled={isEmpty} run={() => fill(false)} />
            </>
          )}
        </>
      }
    >
      {canFill && (
        // No password field: the browser that draws this page would offer to keep what is typed there.
        <input
          ref={field}
          className="text-input bot-secret"
          aria-label={label}
          placeholder={label}
          maxLength={BOT_MAX.secretValue}
          autoComplete="off"
          autoCapitalize="off"
          autoCorrect="off"
          spellCheck={false}
          onInput={({ currentTarget }) => setEmpty(currentTarget.value === '')}
          onKeyDown={(event) => isSendKey(event) && void fill(false)}
        />
      )}
      <p className="chat-note">
        {isHuman &&
          (isHeld ? tx('你在操作它的屏幕：在那里填好，再按「完成」。') : tx('有人在操作它的屏幕，交还后再填。'))}
        {!isHuman && (secret ? tx('直接填进网页，Bot 看不到。') : tx('密码只能在电脑上填。'))}
      </p>
    </Waiting>
  );
}
