/*
 * Lets the user answer one question: by picking an option, or by writing with an optional picture,
 * with hints to ask for along the way. The answer in progress lives in the match store and arrives
 * as asking; changes go back through editAnswer or attachPicture, and submitAnswer sends it off.
 * Keys and buttons share the same handlers. WrittenAnswer keeps nothing of its own but refs to its
 * two inputs.
 */
import { glyphShortcuts, tx } from '@lumivane/core/i18n';
import { type AnswerImage, hintFactor, isPicked, optionsOf, type SetPractice } from '@lumivane/core/practice';
import { ImagePlus, Lightbulb, X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { isSendKey, useAppStore } from '../../../frame/app/index.ts';
import { copiedPicture, IconButton } from '../../../kit/controls/index.ts';
import { MarkdownView } from '../../../text/markdown/index.ts';
import { MathInput } from '../../../text/text-fields/index.ts';
import { percent } from '../labels.ts';
import { Failure, Working } from '../Notices.tsx';
import { takeFocus, usePracticeKeys } from '../use-keys.ts';
import { imageAddress, readAnswerImage } from './answer-image.ts';
import { type Asking, attachPicture, canSubmit, editAnswer, nextQuestion, submitAnswer } from './match-store.ts';
import { Options, optionLetter } from './Options.tsx';

interface AnswerFormProps {
  practice: SetPractice;
  asking: Asking;
}

export function AnswerForm({ practice, asking }: AnswerFormProps) {
  const { it, picked, hints, busy, error } = asking;
  const picking = isPicked(it);
  const allHints = it.hints ?? [];
  // Nothing may change while an answer is being marked. The cancel button below calls editAnswer
  // directly, because this would refuse it.
  const edit = (change: Partial<Asking>) => busy || editAnswer(practice, change);
  const submit = () => void submitAnswer(practice);
  // hints counts how many are revealed, so the list shows that many from the front and asking
  // stops at the last one.
  const hint = () => hints < allHints.length && edit({ hints: hints + 1 });
  // Each option answers to its number and its letter: index 1 to both 2 and b. A written question
  // gets no such keys, which would get in the way of typing.
  const optionKeys = (picking ? optionsOf(it) : []).flatMap((_, index) =>
    [String(index + 1), optionLetter(index).toLowerCase()].map((key) => [key, () => edit({ picked: index })]),
  );
  const count = optionsOf(it).length;
  // With nothing picked, down starts from -1 and up from 0, so among four options they land on the
  // first (-1 + 1 + 4) % 4 = 0 and the last (0 - 1 + 4) % 4 = 3. Adding count keeps the sum from
  // going negative, since % in JavaScript keeps the sign.
  const move = (step: number) => () => edit({ picked: ((picked ?? (step > 0 ? -1 : 0)) + step + count) % count });
  // Without options, % 0 would give NaN. Where the condition fails this is false, and spreading
  // false below adds no keys.
  const arrows = picking && count > 0 && { arrowdown: move(1), arrowup: move(-1) };
  usePracticeKeys({ enter: submit, '?': hint, ...arrows, ...Object.fromEntries(optionKeys) });

  return (
    <>
      {picking ? (
        <Options item={it} picked={picked} onPick={(index) => edit({ picked: index })} />
      ) : (
        <WrittenAnswer
          asking={asking}
          onEdit={edit}
          onPicture={(image) => attachPicture(practice, image)}
          onSubmit={submit}
        />
      )}
      <div className="match-hints" aria-live="polite">
        {[...new Set(allHints.slice(0, hints))].map((text) => (
          <div key={text}>
            <Lightbulb size={15} aria-hidden />
            <MarkdownView text={text} />
          </div>
        ))}
        {hints > 0 && <small>{tx('用了提示，记 {v0}%', { v0: percent(hintFactor(hints)) })}</small>}
      </div>
      {busy && !picking && <Working text={tx('正在批改…')} onCancel={() => editAnswer(practice, { busy: false })} />}
      {error && (
        <Failure {...error}>
          <button type="button" className="btn s" onClick={() => nextQuestion(practice)}>
            {tx('换一题，不计分')}
          </button>
        </Failure>
      )}
      <footer className="match-actions">
        {allHints.length > 0 && (
          <button
            type="button"
            className="btn s"
            disabled={busy || hints >= allHints.length}
            // The focus stays with the answer, or its next blank would cost another hint.
            onMouseDown={(event) => event.preventDefault()}
            onClick={hint}
          >
            <Lightbulb size={15} aria-hidden />
            {tx('给点提示')}
            {picking && <kbd aria-hidden>?</kbd>}
          </button>
        )}
        <button type="button" className="btn s" disabled={busy} onClick={() => void submitAnswer(practice, true)}>
          {tx('放弃这题')}
        </button>
        <button type="button" className="btn p" disabled={busy || !canSubmit(asking)} onClick={submit}>
          {tx('提交答案')}
          <kbd aria-hidden>{picking || it.type === 'fill' ? '↵' : glyphShortcuts('⌘↩')}</kbd>
        </button>
      </footer>
    </>
  );
}

interface WrittenAnswerProps {
  asking: Asking;
  onEdit: (change: Partial<Asking>) => void;
  onPicture: (image: AnswerImage) => void;
  onSubmit: () => void;
}

function WrittenAnswer({ asking: { it, text, image, busy }, onEdit, onPicture, onSubmit }: WrittenAnswerProps) {
  // React empties this ref when the form goes away, and attach relies on that to tell whether its
  // question still shows.
  const field = useRef<HTMLTextAreaElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const oneLine = it.type === 'fill';
  // Takes the focus when the field appears and again when marking ends with the form still there,
  // as after a cancel. The void keeps the effect from returning a value that React would take for
  // a cleanup.
  useEffect(() => void (busy || takeFocus(field.current)), [busy]);

  const attach = async (file: File | undefined) => {
    // Closing the file chooser without a choice can leave no file.
    if (!file) return;
    try {
      const read = await readAnswerImage(file);
      // The next question may show by now.
      if (field.current) onPicture(read);
      field.current?.focus();
    } catch {
      useAppStore.getState().showToast(tx('读不出这张图片：{name}', { name: file.name }));
    }
  };
  return (
    <div
      className="match-written"
      onKeyDownCapture={(event) => {
        // This runs in the capture phase, before the field's own handlers. Keys from other
        // elements in here, such as the picture buttons, keep their own meaning.
        if (event.target !== field.current || event.defaultPrevented || !isSendKey(event)) return;
        // A longer answer needs Enter for new lines, so it is sent with Ctrl or Cmd held. A fill
        // answer goes off with Enter alone.
        if (!oneLine && !event.ctrlKey && !event.metaKey) return;
        event.preventDefault();
        // A key held down repeats. The repeats are swallowed by the line above but don't submit
        // again.
        if (!event.repeat) onSubmit();
      }}
      onPaste={(event) => {
        const picture = copiedPicture(event.clipboardData);
        // Without a picture on the clipboard the paste goes on as usual, so text still lands in
        // the field.
        if (!picture) return;
        event.preventDefault();
        void attach(picture);
      }}
    >
      <MathInput
        inputRef={field}
        value={text}
        rows={oneLine ? 1 : 5}
        placeholder={tx('你的答案')}
        onChange={(typed) => onEdit({ text: typed })}
      />
      {image ? (
        <div className="match-image">
          <img src={imageAddress(image)} alt={tx('附上的图片')} />
          <IconButton label={tx('去掉图片')} disabled={busy} onClick={() => onEdit({ image: undefined })}>
            <X size={15} aria-hidden />
          </IconButton>
        </div>
      ) : (
        <button type="button" className="practice-link" disabled={busy} onClick={() => chooser.current?.click()}>
          <ImagePlus size={15} aria-hidden />
          <span>{tx('附上手写答案的图片')}</span>
        </button>
      )}
      <input
        ref={chooser}
        type="file"
        accept="image/*"
        hidden
        onChange={({ currentTarget }) => {
          // The file has to be taken before the next line, which empties the list.
          void attach(currentTarget.files?.[0]);
          // Choosing the same file again fires no change event unless the value was cleared.
          currentTarget.value = '';
        }}
      />
    </div>
  );
}
