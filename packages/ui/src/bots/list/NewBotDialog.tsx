/*
 * Asks for a name, a look and optional duties, creates the bot and selects it. Name and duties are
 * held as typed words under a key and are forgotten when the dialog is closed through its own
 * handler, while the look is drawn by chance at each opening. A failed request leaves the dialog
 * open with everything still filled in.
 */
import { AVATAR_COLORS, AVATAR_SHAPES } from '@lumivane/ai/bots/files';
import { BOT_MAX } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { type FormEvent, useState } from 'react';
import { forgetTypedWords, useTypedWords } from '../../frame/app/index.ts';
import { FormActions, isComposing, Modal } from '../../kit/controls/index.ts';
import { selectBot, tryBots } from '../store/index.ts';
import { AvatarPicker } from './BotAvatar.tsx';

/**
 * Expects a list that is not empty; from an empty one it would give undefined in spite of the
 * type. The comma after Item keeps the parser from reading a JSX tag.
 */
const oneOf = <Item,>(items: readonly Item[]): Item => items[Math.floor(Math.random() * items.length)]!;

const TYPED = 'new bot';

/** Makes a bot, and shows its chat. */
export function NewBotDialog({ onClose: onDone }: { onClose: () => void }) {
  const [typed, setTyped] = useTypedWords(TYPED, { name: '', duties: '' });
  const { name, duties } = typed;
  // Passed as a function, so the draw happens once on mounting. The avatar does not change while
  // someone types.
  const [shape, setShape] = useState<string>(() => oneOf(AVATAR_SHAPES));
  const [color, setColor] = useState<string>(() => oneOf(AVATAR_COLORS));
  const [busy, setBusy] = useState(false);
  // Cancel and success both end here, so the next dialog starts with empty fields.
  const onClose = () => {
    forgetTypedWords(TYPED);
    onDone();
  };

  async function submit(event: FormEvent) {
    event.preventDefault();
    if (busy || !name.trim()) return;
    setBusy(true);
    // Duties of nothing but spaces leave the instructions key out instead of sending an empty
    // text.
    const made = await tryBots('bots.create', {
      name: name.trim(),
      avatar: { shape, color },
      ...(duties.trim() && { instructions: duties.trim() }),
    });
    setBusy(false);
    // Without a result there is no bot to select, and closing would throw away what was typed.
    if (!made) return;
    selectBot(made.bot.id);
    onClose();
  }

  return (
    <Modal title={tx('新 Bot')} onClose={onClose} width={460}>
      <form className="new-bot" onSubmit={submit}>
        <input
          className="text-input"
          // biome-ignore lint/a11y/noAutofocus: the first thing a bot gets is its name
          autoFocus
          autoComplete="off"
          maxLength={BOT_MAX.name}
          aria-label={tx('名字')}
          placeholder={tx('名字')}
          value={name}
          onChange={(event) => setTyped({ ...typed, name: event.currentTarget.value })}
          onKeyDown={(event) => event.key === 'Enter' && isComposing(event) && event.preventDefault()}
        />
        <AvatarPicker shape={shape} color={color} onShape={setShape} onColor={setColor} />
        <textarea
          className="text-input"
          rows={4}
          aria-label={tx('职责说明')}
          placeholder={tx('它负责什么…')}
          value={duties}
          onChange={(event) => setTyped({ ...typed, duties: event.currentTarget.value })}
        />
        <p className="note">
          {tx('它在自己的文件夹里干活，也能读写书库里的卡片。要紧的事它会先问你。职责以后随时能改。')}
        </p>
        <FormActions ok={tx('创建')} disabled={busy || !name.trim()} onCancel={onClose} />
      </form>
    </Modal>
  );
}
