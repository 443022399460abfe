/*
 * Lets the owner read, write and repair the two rule tables of a computer, `ask` and `allow`.
 * BotRules and RulesFullDialog fetch one RulesView through `useRules` and provide its host by
 * SettingsHost, from which the inner components learn where to send their changes. The tables are
 * never altered locally: they are read again when the host's `rulesRev` moves, or through `reload`
 * after a repair or an answer to imported rules. While the view is marked broken, its rules can't
 * be added, edited, removed or accepted.
 */
import { dayAndTime } from '@lumivane/ai/schedules';
import {
  BOT_MAX,
  type BotListEntry,
  type BotRule,
  permissionsOf,
  type RuleMatch,
  type RulesView,
} from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { Plus, TriangleAlert } from 'lucide-react';
import { type FormEvent, Fragment, useState } from 'react';
import { ApproversNote, ApproversOnly, useAppStore } from '../../frame/app/index.ts';
import { ConfirmDialog, Modal, Picker, Section } from '../../kit/controls/index.ts';
import { askHost, botErrorText, tryHost, useBotsStore } from '../store/index.ts';
import { pasteWhole } from '../whole-paste.ts';
import { HostError, SettingsHost, useBotsOf, useChosenComputer, useHostAnswer, useSettingsHost } from './computer.tsx';
import { effectLabel, formOf, type MatchForm, matchOf, matchPills, type ObjectKind, RULE_EFFECTS } from './matches.ts';
import './settings.css';

type List = BotRule['list'];

/**
 * Keyed by `broken.why`. The texts are functions so that they are looked up when shown and not
 * once at import.
 */
const REASONS = {
  missing: () => tx('规则表不见了'),
  mac: () => tx('规则表被改过'),
  key: () => tx('规则表要重新确认'),
};

/** The rules as a computer keeps them, read anew whenever they change. */
const useRules = (host: string) =>
  useHostAnswer(
    host,
    () => askHost(host, 'rules.get'),
    useBotsStore((bots) => bots.rulesRev[host]),
  );

/**
 * Offers the two ways out of a broken table: `trust` true accepts the rules as they stand, false
 * is sent by the button that clears the allow list.
 */
function BrokenRulesBanner({ view, reload }: { view: RulesView; reload: () => void }) {
  const [asking, setAsking] = useState(false);
  const [busy, setBusy] = useState(false);
  const host = useSettingsHost();
  const { broken, book, rev } = view;
  if (!broken) return null;
  // `busy` holds both buttons until the host has replied, so a second click can't send the
  // opposite decision meanwhile. The reload then fetches the view whether or not `rulesRev` has
  // moved.
  const resolve = async (trust: boolean) => {
    setAsking(false);
    setBusy(true);
    // The owner confirms what stands here, not what somebody has written since.
    await tryHost(host, 'rules.resolveSeal', { trust, ...(rev && { rev }) });
    setBusy(false);
    reload();
  };
  // Clearing asks first only if there is something to lose: with three allow rules the dialog
  // lists all three, with none the request goes out at once.
  return (
    <div className="vibe-warning" role="alert">
      <TriangleAlert size={14} aria-hidden />
      <span>
        {REASONS[broken.why]()} · {dayAndTime(broken.at)}
      </span>
      <button
        type="button"
        className="dial"
        disabled={busy}
        onClick={() => (book.allow.length > 0 ? setAsking(true) : void resolve(false))}
      >
        {tx('清掉无需询问')}
      </button>
      <button type="button" className="dial" disabled={busy} onClick={() => void resolve(true)}>
        {tx('认可现在的规则')}
      </button>
      {asking && (
        <ConfirmDialog
          title={tx('清掉「无需询问直接允许」的 {n} 条规则？', { n: book.allow.length })}
          message={
            <ul>
              {book.allow.map(({ id, text }) => (
                <li key={id}>{text}</li>
              ))}
            </ul>
          }
          ok={tx('清掉')}
          danger
          onDone={(yes) => (yes ? void resolve(false) : setAsking(false))}
        />
      )}
    </div>
  );
}

type Sets = RulesView['sets'];

interface MatchFieldsProps {
  list: List;
  form: MatchForm;
  sets: Sets;
  onChange: (form: MatchForm) => void;
}

/**
 * Holds no state; each change hands a complete form upwards. Another kind of object empties the
 * value, since a path means nothing as a website, while the effect is kept.
 */
function MatchFields({ list, form, sets = [], onChange }: MatchFieldsProps) {
  const examples: Partial<Record<ObjectKind | '', string>> = {
    hosts: 'example.com',
    commandPrefixes: 'git status',
    paths: 'notes/**',
  };
  // An effect that the form already has but RULE_EFFECTS lacks is added to the options, so that an
  // existing rule still shows its own. The Set keeps it from appearing twice.
  return (
    <div className="bot-rule-match">
      <Picker
        title={tx('动作')}
        value={form.effect}
        options={[
          { value: '', label: tx('任何动作') },
          ...[...new Set([...RULE_EFFECTS, ...(form.effect ? [form.effect] : [])])].map((effect) => ({
            value: effect,
            label: effectLabel(effect),
          })),
        ]}
        onChange={(effect) => onChange({ ...form, effect })}
      />
      <Picker<ObjectKind | ''>
        title={tx('对象')}
        value={form.kind}
        options={[
          { value: '', label: tx('任何对象') },
          { value: 'hosts', label: tx('网站') },
          { value: 'commandPrefixes', label: list === 'ask' ? tx('命令开头') : tx('整条命令') },
          { value: 'paths', label: tx('文件夹') },
          { value: 'sets', label: tx('集合') },
          { value: 'tools', label: tx('工具') },
        ]}
        onChange={(kind) => onChange({ ...form, kind, value: '' })}
      />
      {form.kind === 'sets' ? (
        <Picker
          title={tx('集合')}
          value={form.value}
          options={[{ value: '', label: '—' }, ...sets.map(({ id, name }) => ({ value: id, label: name }))]}
          onChange={(value) => onChange({ ...form, value })}
        />
      ) : (
        form.kind && (
          <input
            className="text-input"
            aria-label={tx('对象')}
            placeholder={examples[form.kind]}
            value={form.value}
            onChange={(event) => onChange({ ...form, value: event.currentTarget.value })}
          />
        )
      )}
    </div>
  );
}

/** What exactly a rule covers. */
export function MatchPills({ match, sets }: { match: RuleMatch | null; sets?: Sets }) {
  const vault = useAppStore((app) => app.vault);
  // Names sent along with the rules win over those in the vault. Callers without a `sets` list,
  // such as RoutineTargets, rely on the vault alone.
  const nameOf = (id: string) => sets?.find((set) => set.id === id)?.name ?? vault?.sets.get(id)?.meta.name;
  return matchPills(match, nameOf).map(({ text, code }) => (
    <span key={text} className="chat-tag">
      {code ? <code>{text}</code> : text}
    </span>
  ));
}

/**
 * `read` stands for success; the other keys are the values that a reading can return in `failed`.
 */
const READ_NOTES = {
  read: () => tx('照这句话填好了。看看对不对，再保存。'),
  'no-model': () => tx('现在没有能用的模型来读这句话。'),
  unclear: () => tx('没能把这句话读成确切的条件。'),
};

interface RuleEditorProps {
  list: List;
  rule?: BotRule;
  sets: Sets;
  onDone: () => void;
}

/**
 * Saving a new or changed sentence takes two submits. A new rule starts with `readText` empty, so
 * submitting "ask before mail" has the host read it and shows the conditions; the second submit
 * finds both texts equal and stores the rule. A rule whose sentence is untouched is stored at the
 * first submit, as are conditions chosen by hand.
 */
function RuleEditor({ list, rule, sets, onDone }: RuleEditorProps) {
  const host = useSettingsHost();
  const bots = useBotsOf(host);
  const [text, setText] = useState(rule?.text ?? '');
  const [match, setMatch] = useState(rule?.match ?? null);
  // The form can be null while `match` is not. The editor then shows the match as pills, and it is
  // saved unchanged unless the user chooses anew.
  const [form, setForm] = useState(() => formOf(match));
  /** The words that the conditions stand for; null once they were chosen by hand. */
  const [readText, setReadText] = useState<string | null>(rule?.text ?? '');
  const [named, setNamed] = useState(rule?.bots ?? []);
  // The picker holds one string, so several bots are joined: ["a", "b"] becomes "a,b" and is split
  // again on saving. An empty string means all bots.
  const [chosen, setChosen] = useState(named.join());
  const [busy, setBusy] = useState(false);
  const [note, setNote] = useState<keyof typeof READ_NOTES>();
  const [error, setError] = useState('');

  // Form and match are set together so that what is saved is what the fields show. The null
  // `readText` keeps a later save from overwriting this choice with a reading of the sentence.
  function choose(next: MatchForm): void {
    setForm(next);
    setMatch(matchOf(next));
    setReadText(null);
    setNote(undefined);
  }
  /** The owner sees what was made of the sentence before it counts. */
  async function read(sentence: string): Promise<void> {
    // A failure here passes up to `save`, and as no state has been set by then, the sentence still
    // counts as unread and the next submit tries again.
    const found = await askHost(host, 'rules.read', { text: sentence, list });
    setReadText(sentence);
    setMatch(found.match);
    setForm(formOf(found.match));
    // A reading that names no bots leaves the present choice alone.
    if (found.bots) {
      setNamed(found.bots);
      setChosen(found.bots.join());
    }
    setNote(found.failed ?? 'read');
  }
  async function save(event: FormEvent) {
    // Otherwise the browser would submit the form itself and load a page.
    event.preventDefault();
    const sentence = text.trim();
    setBusy(true);
    setError('');
    try {
      // The `await` matters: without it `finally` would free the button while the reading still
      // runs, and a failed reading would slip past `catch`.
      if (readText !== null && readText !== sentence) return await read(sentence);
      // The id goes along only for an existing rule, and `bots` is left out when all are meant.
      // `match` may be null, for a sentence that yielded no conditions.
      await askHost(host, 'rules.upsert', {
        rule: {
          ...(rule && { id: rule.id }),
          ...{ list, text: sentence, match, source: 'editor' },
          ...(chosen && { bots: chosen.split(',') }),
        },
      });
      // Reached only after the host took the rule; on failure the editor stays open with its
      // contents and the error.
      onDone();
    } catch (failure) {
      setError(botErrorText(failure));
    } finally {
      setBusy(false);
    }
  }
  // Shown after a failed reading only. What a rule without conditions does depends on its list,
  // hence the two texts.
  const withoutMatch =
    list === 'ask' ? tx('这样保存就按关键词匹配，或者在下面选条件。') : tx('在下面选好条件，它才会生效。');
  return (
    <form className="bot-rule-editor" onSubmit={save}>
      <input
        className="text-input"
        // biome-ignore lint/a11y/noAutofocus: the editor was asked for
        autoFocus
        required
        maxLength={BOT_MAX.ruleText}
        onPaste={pasteWhole}
        aria-label={tx('规则')}
        placeholder={list === 'ask' ? tx('例如：发邮件之前都问我') : tx('例如：可以运行 git status')}
        value={text}
        onChange={(event) => setText(event.currentTarget.value)}
      />
      {note && (
        <p className="note" role="status">
          {READ_NOTES[note]()} {note !== 'read' && withoutMatch}
        </p>
      )}
      {form ? (
        <MatchFields list={list} form={form} sets={sets} onChange={choose} />
      ) : (
        <p className="bot-tags">
          <MatchPills match={match} sets={sets} />
          <button type="button" className="btn s" onClick={() => choose({ effect: '', kind: '', value: '' })}>
            {tx('重新选')}
          </button>
        </p>
      )}
      <Picker
        title={tx('哪些 Bot')}
        value={chosen}
        options={[
          ...(named.length > 1 ? [{ value: named.join(), label: namesOf(named, bots) }] : []),
          { value: '', label: tx('所有 Bot') },
          ...bots.map(({ bot }) => ({ value: bot.id, label: bot.name })),
        ]}
        onChange={setChosen}
      />
      {error && (
        <p className="approval-note" role="alert">
          {error}
        </p>
      )}
      <div className="card-actions end">
        <button type="button" className="btn s" onClick={onDone}>
          {tx('取消')}
        </button>
        <button type="submit" className="btn p" disabled={busy}>
          {busy ? tx('正在读取…') : tx('保存')}
        </button>
      </div>
    </form>
  );
}

/**
 * A bot that the store doesn't know appears under its id, so the rule still shows that it is
 * limited to certain bots.
 */
const namesOf = (ids: string[], bots: BotListEntry[]): string =>
  ids.map((id) => bots.find(({ bot }) => bot.id === id)?.bot.name ?? id).join(tx('、'));

interface RuleRowProps {
  rule: BotRule;
  sets: Sets;
  busy: boolean;
  locked: boolean;
  onEdit: () => void;
}

function RuleRow({ rule, sets, busy, locked, onEdit }: RuleRowProps) {
  const host = useSettingsHost();
  const bots = useBotsOf(host);
  const { id, list, text, match, hits } = rule;
  // The bots that the rule concerns; a rule without `bots` concerns all of them.
  const own = bots.filter(({ bot }) => !rule.bots || rule.bots.includes(bot.id));
  // One bot with automatic review is enough. A bot whose config isn't visible here counts as such,
  // so that the row doesn't call a rule idle on a guess.
  const isReviewed = own.some(({ config }) => !config || permissionsOf(config) === 'auto');
  // Says what becomes of a rule without a match. In the allow list, with one bot on `auto` and
  // another not, it reads as reviewed; with neither it reads as not in force, and the row gets the
  // `idle` class.
  const byWords = list === 'ask' ? tx('按关键词') : isReviewed ? tx('自动审核') : tx('未生效');
  return (
    <div className={!match && list === 'allow' && !isReviewed ? 'bot-rule idle' : 'bot-rule'}>
      <div>
        <span>{text}</span>
        <p className="bot-tags">
          <MatchPills match={match} sets={sets} />
          {rule.bots && <span className="chat-tag">{namesOf(rule.bots, bots)}</span>}
          {!match && <span className="chat-tag">{byWords}</span>}
          {hits > 0 && <small>{tx('用过 {n} 次', { n: hits })}</small>}
        </p>
      </div>
      <button type="button" className="btn s" disabled={busy || locked} onClick={onEdit}>
        {tx('编辑')}
      </button>
      <button
        type="button"
        className="btn s"
        disabled={locked}
        onClick={() => void tryHost(host, 'rules.remove', { id })}
      >
        {tx('删除')}
      </button>
    </div>
  );
}

function RuleTable({ list, view }: { list: List; view: RulesView }) {
  // Null when no editor is open, an empty string for a new rule, otherwise the id of the rule
  // being edited.
  const [editing, setEditing] = useState<string | null>(null);
  const rules = view.book[list];
  const { sets } = view;
  const locked = view.broken !== undefined;
  const full = rules.length >= BOT_MAX.rules;
  // Derived instead of reset, so a table that breaks during an edit closes its editor at once.
  // `editing` survives, and the editor opens again, with fresh contents, once the lock is gone.
  const open = locked ? null : editing;
  // One editor at a time per table: while it is open, the other rows can't be edited and no rule
  // can be added, though removing stays possible. A full table also blocks adding, but not
  // editing.
  return (
    <Section
      title={list === 'ask' ? tx('始终询问') : tx('无需询问直接允许')}
      note={
        list === 'ask'
          ? tx('说到的事每次都先问你，别的允许盖不过它。')
          : tx('说到的事不再问你。付款、密码和安全设置仍然会问。')
      }
    >
      {open === '' && <RuleEditor list={list} sets={sets} onDone={() => setEditing(null)} />}
      {rules.map((rule) =>
        open === rule.id ? (
          <RuleEditor key={rule.id} list={list} rule={rule} sets={sets} onDone={() => setEditing(null)} />
        ) : (
          <RuleRow
            key={rule.id}
            rule={rule}
            sets={sets}
            busy={open !== null}
            locked={locked}
            onEdit={() => setEditing(rule.id)}
          />
        ),
      )}
      <button
        type="button"
        className="row bot-add-rule"
        disabled={full || locked || open !== null}
        title={full ? tx('这张表满了：先删掉一条') : undefined}
        onClick={() => setEditing('')}
      >
        <Plus size={15} aria-hidden />
        {tx('添加规则')}
      </button>
    </Section>
  );
}

function PendingRules({ view, reload }: { view: RulesView; reload: () => void }) {
  const host = useSettingsHost();
  const pending = view.book.pending ?? [];
  if (pending.length === 0) return null;
  // One answer covers the whole list. The ids are those on display, so a rule that arrives in the
  // meantime isn't accepted unseen.
  const answer = async (accept: boolean) => {
    await tryHost(host, 'rules.accept', { ids: pending.map(({ id }) => id), accept });
    reload();
  };
  const locked = view.broken !== undefined;
  return (
    <Section title={tx('导入的规则')}>
      {pending.map(({ id, text, list, match }) => (
        <div key={id} className="bot-rule">
          <div>
            <span>{text}</span>
            <small>{list === 'ask' ? tx('始终询问') : tx('无需询问直接允许')}</small>
            {/* The sentence may say less than the rule does. */}
            <p className="bot-tags">
              <MatchPills match={match} sets={view.sets} />
            </p>
          </div>
        </div>
      ))}
      <div className="card-actions end">
        <button type="button" className="btn s" disabled={locked} onClick={() => void answer(false)}>
          {tx('不要')}
        </button>
        <button type="button" className="btn p" disabled={locked} onClick={() => void answer(true)}>
          {tx('接受')}
        </button>
      </div>
    </Section>
  );
}

/** What bots must ask for, and what they need not. */
export function BotRules() {
  const host = useChosenComputer();
  const { answer: view, error, retry } = useRules(host);
  // The key discards open editors and dialogs when another computer is chosen, so a draft can't
  // end up on the wrong one. An error may stand above the rules, as a failed reading keeps the
  // earlier answer.
  return (
    <SettingsHost value={host}>
      <HostError error={error} retry={retry} />
      {view && (
        <Fragment key={host}>
          <ApproversNote />
          <ApproversOnly>
            <BrokenRulesBanner view={view} reload={retry} />
            <RuleTable list="ask" view={view} />
            <RuleTable list="allow" view={view} />
            <PendingRules view={view} reload={retry} />
          </ApproversOnly>
        </Fragment>
      )}
    </SettingsHost>
  );
}

/** Lets the owner make room for another rule right where there was none. */
export function RulesFullDialog({ host, list, onClose }: { host: string; list: List; onClose: () => void }) {
  // The host comes from the caller and may differ from the one chosen in the settings;
  // SettingsHost passes it on to the table's rows and editor.
  const { answer: view, error, retry } = useRules(host);
  return (
    <Modal title={tx('规则表满了')} onClose={onClose} width={480} closeButton>
      <SettingsHost value={host}>
        <HostError error={error} retry={retry} />
        {view && <RuleTable list={list} view={view} />}
      </SettingsHost>
    </Modal>
  );
}
