/*
 * Draws a message card whose recipient, subject and body the owner can edit before sending or
 * discarding it. Edits are kept by card id and laid over the card's own values, and a send passes
 * on only the edited fields. Arguments that no draft field covers are gathered from the raw call:
 * copy recipients get lines of their own, the others go into a detail block, and the full call can
 * be unfolded below.
 */
import { isRecord, type JsonRecord } from '@lumivane/core/formats';
import { inOwnLanguage, tx } from '@lumivane/core/i18n';
import { CardDetail, ExactText } from '../../agents/thread/index.ts';
import { useTypedWords } from '../../frame/app/index.ts';
import { useCardAnswer } from './answering.ts';
import { Main, Plain, useBotName, type ViewProps, Waiting } from './Waiting.tsx';

/** Names of arguments that say who gets a message beside its recipient. */
const COPIES: Record<string, () => string> = { cc: () => tx('抄送'), bcc: () => tx('密送') };
/**
 * Looks only at the last part of the path and ignores case, so `headers.Cc` gets the label of
 * `cc`. Other names give undefined, which callers use as a test for "not a copy".
 */
const copyName = (path: string) => COPIES[path.split('.').at(-1)!.toLowerCase()]?.();

/**
 * A rough guess at the line width that sizes the text areas: 100 letters give ceil(100 / 36) = 3
 * rows.
 */
const LETTERS_IN_LINE = 36;
const MOST_LINES = 5;

/**
 * `false` and 0 are not empty, so a setting such as `html: false` stays visible to the owner. An
 * empty array is empty, since String([]) gives ''.
 */
const isEmpty = (value: unknown) => value === undefined || value === null || String(value) === '';

/**
 * A list of strings reads as `a, b`; numbers, objects and mixed lists are shown as JSON.
 */
const textOf = (value: unknown): string => {
  if (Array.isArray(value) && value.every((item) => typeof item === 'string')) return value.join(', ');
  return typeof value === 'string' ? value : JSON.stringify(value, null, 2);
};

/** Each argument that no field of the draft shows, by its path. */
function otherArguments(args: JsonRecord, shown: string[], parent = ''): [path: string, text: string][] {
  return Object.entries(args).flatMap(([key, value]): [string, string][] => {
    const path = parent + key;
    if (shown.includes(path) || isEmpty(value)) return [];
    // The closing dot keeps `message` from passing as the parent of `messages.text`. With
    // `message.text` shown, { message: { text, lang } } is opened up and leaves `message.lang`; an
    // object that holds no shown field stays whole, as JSON.
    const holdsShown = shown.some((one) => one.startsWith(`${path}.`));
    return holdsShown && isRecord(value) ? otherArguments(value, shown, `${path}.`) : [[path, textOf(value)]];
  });
}

/** A message that waits for its owner, with all that would go out. */
export function Draft({ botId, card, docked }: ViewProps<'draft'>) {
  const [busy, answer] = useCardAnswer(card);
  const [edits, setEdits] = useTypedWords<{ to?: string; subject?: string; body?: string }>(card.id, {});
  const name = useBotName(botId);
  const { args, fields, status } = card;
  // Edits come last and win even when they are '', so a field the owner has cleared stays clear
  // and does not fall back to the card's text.
  const shown = { to: card.to.join(', '), subject: card.subject ?? '', body: card.body, ...edits };
  const others = otherArguments(args, Object.values(fields));
  const copies = others.filter(([path]) => copyName(path));
  // Without a text of its own the message shows all its arguments in place of one.
  const rest = fields.body ? others.filter(([path]) => !copyName(path)) : [];
  // A field without an argument behind it is read-only, as an edit would have nowhere to go.
  // Outside the body, line breaks become spaces, so a pasted recipient or subject stays on one
  // line.
  const field = (key: keyof typeof shown, label: string) => {
    // Empty text gives 0 rows, which `|| 1` raises to one.
    const lines = Math.ceil(shown[key].length / LETTERS_IN_LINE) || 1;
    return (
      <div className="bot-draft-field">
        <span aria-hidden>{label}</span>
        <textarea
          className="text-input"
          aria-label={label}
          rows={key === 'body' ? 6 : Math.min(lines, MOST_LINES)}
          value={shown[key]}
          readOnly={!fields[key]}
          onChange={({ currentTarget: { value } }) =>
            setEdits({ ...edits, [key]: key === 'body' ? value : value.replace(/\n/g, ' ') })
          }
        />
      </div>
    );
  };
  // `busy` covers just the answer given from this copy of the card; the status comes with the card
  // itself, so other copies are held too while it is being sent.
  const isSending = status === 'sending';
  return (
    <Waiting
      card={card}
      title={tx('{name} 写好了一条消息，等你发', { name })}
      busy={busy || isSending}
      error={card.error && inOwnLanguage(card.error)}
      docked={docked}
      actions={
        <>
          <Plain label={tx('丢弃')} run={() => answer('discard')} />
          <Main
            label={isSending ? tx('正在发送…') : tx('发送')}
            run={() => answer('send', Object.keys(edits).length > 0 ? { draft: edits } : undefined)}
          />
        </>
      }
    >
      {shown.to || fields.to ? (
        field('to', copyName(fields.to ?? '') ?? tx('收件人'))
      ) : (
        <p className="chat-note">{tx('发给谁由「{server}」按下面的内容决定。', { server: card.server })}</p>
      )}
      {copies.map(([path, text]) => (
        <p key={path} className="bot-draft-field">
          <span>{copyName(path)}</span>
          <ExactText text={text} />
        </p>
      ))}
      {(card.subject !== undefined || fields.subject) && field('subject', tx('主题'))}
      {field('body', tx('内容'))}
      <CardDetail tool="" detail={rest.map(([path, text]) => `${path}: ${text}`).join('\n')} />
      <details>
        <summary>{tx('会发出去的全部内容')}</summary>
        <CardDetail tool="" detail={`${card.server} · ${card.tool}\n${JSON.stringify(args, null, 2)}`} />
      </details>
    </Waiting>
  );
}
