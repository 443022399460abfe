// Judges each step by what it would press, with what the steps before it have done to the focus.

import { isClearWord, isCommitLabel, isConfirmLabel, isLoudLabel, isSecurityLabel } from '../../ui-labels/index.ts';
import { parseCombo } from '../chords.ts';
import type { DesktopElement, DesktopStep, PointerAction, RiskCtx, StepCheck, StepRisk } from '../types.ts';
import {
  isCommandPalette,
  isJetbrainsRunRow,
  isMenuItem,
  isPanelLabel,
  isPasteLabel,
  isRiskyButton,
  isRunCommandLabel,
  isRunPicker,
  isTerminalEl,
  opensTerminal,
} from './commands.ts';
import {
  isAddressBar,
  isButton,
  isMessageField,
  isOrderButton,
  isReplyOrOrderButton,
  isRiskyEl,
  isSearchField,
  isSingleLineField,
  isTextInput,
  isUnnamedButton,
  loudEl,
  roleOf,
} from './elements.ts';
import { isBrowserApp, isChatApp, isIdeApp, isTerminalApp, isXcode } from './families.ts';
import {
  appSendChord,
  commandsOf,
  ideRunKey,
  isCharacterKey,
  isCtrlD,
  isDeleteKey,
  isDevtoolsChord,
  isPasteChord,
  mayMoveFocus,
} from './shortcuts.ts';

type Element = DesktopElement;

/** What may have the focus. */
interface Focus {
  /**
   * There can be several. A click on a control that isn't a text field may or may not take the
   * focus, so nextFocus adds that control to the earlier holders instead of replacing them.
   */
  els: Element[];
  /** They are exactly what has it. */
  known: boolean;
  /**
   * A password field may have the focus. This can hold while els is empty, since it outlives the
   * moment when the focus is lost track of.
   */
  secure: boolean;
  term: boolean;
  /** An IDE's command palette may be open. */
  pal: boolean;
}

/**
 * What holds for the whole batch, worked out once before the first step is judged. Only Focus and
 * the dialog flag change from step to step. Because all steps are looked at beforehand, a message
 * typed in step 3 already counts for step 1.
 */
interface Facts {
  app: string;
  ctx: RiskCtx;
  platform: string | undefined;
  sawSecure: boolean;
  ide: boolean;
  xcode: boolean;
  browser: boolean;
  termApp: boolean;
  termShown: boolean;
  palette: boolean;
  picker: boolean;
  loud(): Element[];
  /** Return in it may send. */
  sends(field: Element): boolean;
  /** Somebody's message is being written, so that a button without a name may send it. */
  writing: boolean;
  /** What Return in such a field could submit. */
  submits(els: Element[]): Element[];
  /**
   * No button near these fields has a loud label, so Return in them has nothing obvious to set
   * off.
   */
  calm(els: Element[]): boolean;
}

/**
 * From mild to severe: maxRisk compares positions, so the order matters. The 0 in its Math.max
 * makes an empty list come out as normal.
 */
const ORDER: StepRisk[] = ['normal', 'risky', 'secret'];
export const maxRisk = (risks: readonly StepRisk[]): StepRisk =>
  ORDER[Math.max(0, ...risks.map((risk) => ORDER.indexOf(risk)))]!;

const labelsOf = ({ name, value }: Element) => [name, value].filter(Boolean).join(' ');
const wordsOf = (els: Iterable<Element>) => [...new Set(els)].map(labelsOf).filter(Boolean).join(' ');
/**
 * Two objects can describe one element, so equal ref, role and name are enough.
 */
const isSame = (one: Element, other: Element) =>
  one === other || (one.ref === other.ref && one.role === other.role && one.name === other.name);
/**
 * The check of the length is needed because every() is true for an empty list, and a focus that
 * nobody holds is no text field.
 */
const allText = ({ els, known }: Focus) => known && els.length > 0 && els.every(isTextInput);
const isOption = (element?: Element) => /^(?:option|listitem)$/.test(roleOf(element));

const risky = (words: string, more: { terminal?: boolean; pay?: boolean } = {}): StepCheck => ({
  risk: 'risky',
  words,
  ...(more.terminal && { terminal: true }),
  ...(more.pay && { pay: true }),
});
const normal = (words = ''): StepCheck => ({ risk: 'normal', words });
const secret = (words = ''): StepCheck => ({ risk: 'secret', words });

function factsOf(
  steps: readonly DesktopStep[],
  elementOf: (ref: string) => Element | undefined,
  app: string,
  ctx: RiskCtx,
): Facts {
  const { inView = [], inWindow, focused, bundle } = ctx;
  // Elements that the steps name count towards sawSecure even when they are outside the view.
  // References that can't be resolved drop out.
  const named = steps.flatMap(({ ref }) => (ref ? (elementOf(ref) ?? []) : []));
  const [ide, browser] = [isIdeApp(app, bundle), isBrowserApp(app, bundle)];
  // The window's own elements are used only when all the fields are among them. Otherwise the
  // search for buttons falls back to everything in view.
  const relevant = (els: Element[]) =>
    inWindow && els.every((element) => inWindow.some((other) => isSame(element, other))) ? inWindow : inView;
  // Keeps the buttons that submits has found. The result depends only on which list was searched
  // and on whether loud labels count, and the key holds just these two. Another input to the
  // filter would have to go into the key too.
  const candidates = new Map<string, Element[]>();
  let loud: Element[] | undefined;
  const isChat = isChatApp(app, bundle);
  const sends = (field: Element) => isMessageField(field) || (isChat && isTextInput(field) && !isSearchField(field));
  // Only steps that put text in count as writing; clear does not.
  const fills = ({ action, ref }: DesktopStep) => {
    const field = ref && ['type', 'set_value'].includes(action) ? elementOf(ref) : undefined;
    return field !== undefined && sends(field);
  };

  return {
    app,
    ctx,
    platform: ctx.platform,
    sawSecure: Boolean(ctx.secureInView || focused?.secure || [...inView, ...named].some(({ secure }) => secure)),
    ide,
    browser,
    xcode: isXcode(app, bundle),
    termApp: isTerminalApp(app, bundle),
    termShown: inView.some(isTerminalEl),
    palette: ide && inView.some((element) => isCommandPalette(element)),
    picker: ide && inView.some(isRunPicker),
    loud: () => (loud ??= inView.filter(loudEl)),
    sends,
    writing: steps.some(fills) || inView.some((field) => Boolean(field.value) && sends(field)),
    submits(els) {
      const list = relevant(els);
      // On a web page Return can submit a form whose button has any loud label, so those count
      // there too, unless all the fields are search fields or address bars. Elsewhere only
      // confirming labels and reply or order buttons do.
      const commits = browser && !els.every((element) => isSearchField(element) || isAddressBar(element));
      const kind = `${list === inView} ${commits}`;
      const found =
        candidates.get(kind) ??
        list.filter(
          (element) =>
            (isButton(element) &&
              [element.name, element.value].some(
                (label) => isConfirmLabel(label) || (commits && isLoudLabel(label)),
              )) ||
            isReplyOrOrderButton(element),
        );
      candidates.set(kind, found);
      return found;
    },
    calm: (els) => !relevant(els).some((element) => isButton(element) && loudEl(element)),
  };
}

/**
 * Judges a key press by what may have the focus before it. Keys that can't be parsed come out as
 * normal, and focusAfterPress then leaves the focus alone as well.
 */
function pressRisk(keys: string | undefined, focus: Focus, dialog: boolean, facts: Facts): StepCheck {
  const chord = parseCombo(keys);
  if (!chord) return normal();
  const { key } = chord;
  const { els, known } = focus;
  const { app, ctx, ide, termApp } = facts;
  const isReturn = key === 'return';
  const isSpace = key === 'space';
  const isSecretOnly = known && els.length > 0 && els.every(({ secure }) => secure);
  // Space is let through here unless secure fields are all that can have the focus, because it may
  // just as well press a button. With a password field possibly focused, "a" is secret, while
  // space goes on to the tests below.
  if (focus.secure && (isPasteChord(chord) || (isCharacterKey(chord) && (!isSpace || isSecretOnly)))) return secret();

  // Return and space activate a control that has the focus, but in a text field they are input, so
  // text fields are left out.
  const pressed = isReturn || isSpace ? els.filter((element) => !isTextInput(element)) : [];
  // When it is unknown what the key will hit, or Return may answer a dialog, every loud element in
  // view is taken as its possible target.
  const blind = ((isReturn || isSpace) && !known) || (isReturn && dialog) ? facts.loud() : [];
  const fields = known ? els.filter(isSingleLineField) : [];
  // An open dialog is left out because blind already covers Return there with the loud elements.
  const submits = isReturn && !dialog && fields.length > 0 ? facts.submits(fields) : [];
  const goesToLine = isReturn || isCharacterKey(chord) || isPasteChord(chord);
  const rows = facts.palette || focus.pal;
  const runs = pressed.some(
    (element) =>
      isRiskyButton(element, { isXcode: facts.xcode, rows }) ||
      (isOption(element) && facts.picker) ||
      isJetbrainsRunRow(app, ctx.bundle, element),
  );
  // In an IDE, or where a terminal may have the focus, an unknown focus is taken for a command
  // line as soon as the key could write to it or send it. A known focus on an ordinary field
  // avoids this.
  const terminal =
    termApp ||
    els.some(isTerminalEl) ||
    ((ide || focus.term) && !known && goesToLine) ||
    (ide && (ideRunKey(chord) || (isReturn && els.some((element) => isCommandPalette(element, focus.pal))) || runs));

  const commands = commandsOf(chord);
  const isSearching = known && els.length > 0 && els.every(isSearchField);
  // One reason is enough. Return in a chat app is excused only when search fields alone have the
  // focus. With the focus unknown, facts.writing stands in for the question whether the field
  // sends.
  const isRisky =
    terminal ||
    (isReturn && commands.length > 0) ||
    (isReturn && isChatApp(app, ctx.bundle) && !isSearching) ||
    (isReturn && (known ? els.some(facts.sends) : facts.writing)) ||
    (facts.writing && pressed.some(isUnnamedButton)) ||
    (isDeleteKey(chord) && commands.length > 0) ||
    (key === 'forwarddelete' && chord.mods.includes('shift')) ||
    (dialog && (isReturn || isSpace || (key === 'd' && commands.length > 0))) ||
    [...pressed, ...blind].some(isRiskyEl) ||
    submits.length > 0 ||
    appSendChord(chord, app, ctx.bundle, focus);
  // These labels become the words of the check, so they include buttons that are only suspected.
  // One order button among them marks the press as a payment.
  const involved = [...pressed, ...blind, ...submits];
  return isRisky
    ? risky(wordsOf(involved), { terminal, pay: involved.some(isOrderButton) })
    : normal(wordsOf(involved));
}

function textRisk(step: DesktopStep, element: Element | undefined, dialog: boolean, facts: Facts): StepCheck {
  if (!element) return risky('');
  const { name = '' } = element;
  // Only type goes through the keyboard. For set_value and clear the text counts as empty, so line
  // breaks in a value don't lead to the tests for sending below.
  const text = step.action === 'type' ? step.text! : '';
  // A tab or line break can carry the rest of the text into the next field. With a password field
  // seen, "bob", a tab and "abc" is secret even though the step names the user name field; "bob"
  // and a tab alone is not, as nothing follows.
  if (element.secure || (facts.sawSecure && /[\t\r\n][\s\S]*\S/.test(text))) return secret(name);
  if (facts.termApp || isTerminalEl(element)) return risky(name, { terminal: true });
  if (!/[\r\n]/.test(text)) return normal(name);
  if (facts.ide && isCommandPalette(element, true)) return risky(name, { terminal: true });
  const sends = facts.sends(element) || (isChatApp(facts.app, facts.ctx.bundle) && !isSearchField(element));
  const submits = isSingleLineField(element) ? facts.submits([element]) : [];
  // Where the text may send or answer a dialog, the words name all loud elements in view, and
  // otherwise just the buttons that the field could submit.
  const others = sends || dialog ? facts.loud() : submits;
  const words = [name, wordsOf(others)].filter(Boolean).join(' ');
  return sends || dialog || submits.length > 0 ? risky(words, { pay: others.some(isOrderButton) }) : normal(name);
}

/**
 * Handles everything but press, which checkSteps hands to pressRisk.
 */
function stepRisk(
  step: DesktopStep,
  element: Element | undefined,
  focus: Focus,
  dialog: boolean,
  facts: Facts,
): StepCheck {
  const { action, option } = step;
  if (['type', 'set_value', 'clear'].includes(action)) return textRisk(step, element, dialog, facts);
  const { ide, termApp } = facts;
  const words = [element?.name, element?.value, option].filter(Boolean).join(' ');
  const pastes =
    (action === 'click' || action === 'select') && [element?.name, element?.value, option].some(isPasteLabel);
  const isRight = action === 'right_click';
  // A paste command goes to whatever has the focus and not to the element clicked, so the focus
  // decides whether it could reach a command line.
  const nearLine = focus.els.some(isTerminalEl) || ((ide || focus.term) && !focus.known);
  // A right click can itself paste in a terminal. Inside a terminal app that holds wherever the
  // click lands, and any menu item counts; in an IDE on Windows a right click counts even outside
  // the terminal.
  const reachesLine = termApp
    ? isRight || pastes || ((action === 'click' || action === 'select') && isMenuItem(element))
    : (isRight && (isTerminalEl(element) || (ide && facts.platform === 'win32'))) || (pastes && nearLine);
  if (reachesLine) return risky(words, { terminal: true });

  if (!['click', 'toggle', 'check', 'uncheck', 'select'].includes(action)) return normal();
  // Without the element there is no label to judge, so the step counts as risky.
  if (!element) return risky(option ?? '');
  // Such a click only places the caret. This has to come before the label tests, or a field with a
  // loud name would be taken for a button.
  if (action === 'click' && isTextInput(element)) return normal();
  const rows = facts.palette || focus.pal || focus.els.some((other) => isCommandPalette(other));
  const picks = facts.picker || focus.els.some(isRunPicker);
  const runs =
    isRiskyButton(element, { isXcode: facts.xcode, extra: option, rows }) ||
    (action === 'select' && isCommandPalette(element, true) && (isRunCommandLabel(option) || isRunPicker(element))) ||
    (isOption(element) && picks);
  // Run labels matter only in an IDE. In other apps the same button is left to the tests below.
  if (ide && runs) return risky(words, { terminal: true });
  // Words of clearing count only while a dialog may be open, and a button without a name only
  // while a message is being written. The option is judged apart from the element, since a
  // harmless menu can hold a risky choice.
  const isRisky =
    (dialog && (isClearWord(element.name) || isClearWord(element.value))) ||
    isRiskyEl(element) ||
    (facts.writing && isUnnamedButton(element)) ||
    isCommitLabel(option) ||
    isSecurityLabel(option);
  return isRisky ? risky(words, { pay: isOrderButton(element) }) : normal(words);
}

interface Outcome {
  /** A dialog was open before the step. */
  dialog: boolean;
  /**
   * The step itself was judged normal. Return in a single-line field keeps the focus only then.
   */
  isNormal: boolean;
}

/** Return leaves the focus where it is, as far as anybody can tell. */
function staysInField(els: Element[], { dialog, isNormal }: Outcome, facts: Facts): boolean {
  if (facts.termApp || els.length === 0 || !els.every((element) => isTextInput(element) && !isTerminalEl(element)))
    return false;
  // Without a single-line field among them, Return merely adds a line. Otherwise it may submit,
  // and the next line wants every sign of that to be absent.
  if (!els.some(isSingleLineField)) return true;
  return !facts.browser && !dialog && !facts.sawSecure && isNormal && facts.calm(els);
}

function focusAfterPress(keys: string | undefined, focus: Focus, outcome: Outcome, facts: Facts): Focus {
  const chord = parseCombo(keys);
  if (!chord) return focus;
  const { key, mods } = chord;
  // Forgets who has the focus but keeps the suspicions: once term or pal is set, losing track
  // doesn't clear it.
  const unknown = (secure: boolean, terminal: boolean): Focus => ({
    els: [],
    known: false,
    secure,
    term: terminal || focus.term,
    pal: focus.pal,
  });
  const isWriting = allText(focus);
  const isReturn = key === 'return';
  const isSpace = key === 'space';
  const pressed =
    focus.known && (isReturn || (isSpace && !isWriting)) ? focus.els.filter((element) => !isTextInput(element)) : [];
  const toTerminal = pressed.some((element) => opensTerminal(element)) || focus.els.some(isTerminalEl);
  const secure = focus.secure || facts.sawSecure;
  const plain = mods.length === 0 || (!facts.ide && mods.join() === 'shift');
  // Has to come before the next test, which gives up the focus for every Return.
  if (isReturn && plain && focus.known && staysInField(focus.els, outcome, facts)) return focus;
  if (['tab', 'return', 'escape'].includes(key)) return unknown(secure, toTerminal);
  // Space in a text field is a character. On a known control it presses that control, which in an
  // IDE or for something that opens a terminal may move the focus.
  if (isSpace && mods.length === 0)
    return isWriting
      ? focus
      : toTerminal || (facts.ide && pressed.length > 0)
        ? unknown(secure, toTerminal)
        : { ...focus, secure };
  // On macOS, Option with a key types a special character, so in a text field such a chord need
  // not be a shortcut that moves the focus.
  const typesWithOption = facts.platform === 'darwin' && !facts.ide && !facts.termApp && isWriting;
  if (!mayMoveFocus(chord, facts.ide, typesWithOption)) return focus;
  return unknown(focus.secure, facts.termShown || (facts.browser && isDevtoolsChord(chord)));
}

function nextFocus(
  step: DesktopStep,
  element: Element | undefined,
  focus: Focus,
  outcome: Outcome,
  facts: Facts,
): Focus {
  const { action, ref, text = '', option } = step;
  if (action === 'press') {
    const next = focusAfterPress(step.keys, focus, outcome, facts);
    const chord = parseCombo(step.keys);
    return facts.ide && chord && ideRunKey(chord) ? { ...next, pal: true } : next;
  }
  const activates = ['click', 'toggle', 'check', 'uncheck', 'select', 'right_click', 'focus', 'type'].includes(action);
  // set_value and clear are not in the list, so they leave the assumed focus as it was, as does
  // any step without a reference.
  if (!ref || !activates) return focus;
  const secure = focus.secure || facts.sawSecure;
  const unknown = (term = false): Focus => ({
    els: [],
    known: false,
    secure,
    term: term || focus.term,
    pal: focus.pal,
  });
  if (!element) return ['click', 'focus', 'type'].includes(action) || facts.ide ? unknown() : focus;
  // The one place where a secure or terminal suspicion can be dropped: the focus is certainly in
  // this element, so its own properties replace what was assumed.
  const here: Focus = {
    els: [element],
    known: true,
    secure: Boolean(element.secure),
    term: isTerminalEl(element),
    pal: focus.pal,
  };
  if (action === 'type' && /[\t\r\n]/.test(text)) {
    // A tab leaves the field, while a line break may stay in it. "a", a line break and "b" in a
    // multi-line field keeps the focus, but with a tab between them the focus becomes unknown.
    if (!text.includes('\t') && staysInField([element], outcome, facts)) return here;
    return { ...unknown(isTerminalEl(element)), secure: Boolean(element.secure) || facts.sawSecure };
  }
  const writes = isTextInput(element);
  if (action === 'focus' || action === 'type' || (action === 'click' && writes)) return here;
  // The option of a text field counts as opening a terminal only in an IDE or where the field's
  // name speaks of a panel. In other fields it is mere content.
  const chosen = !writes || facts.ide || isPanelLabel(element.name) ? option : undefined;
  if (action !== 'right_click' && opensTerminal(element, chosen)) return unknown(true);
  if (writes) return focus;
  if (facts.ide) return unknown();
  // known stays as it was and the element joins the list, so a later Return or space is judged
  // against both the old holder and this control.
  return action === 'click' ? { ...focus, els: [...focus.els, element], secure } : focus;
}

/** What each of the steps could do, in their order. */
export function checkSteps(
  steps: readonly DesktopStep[],
  elementOf: (ref: string) => DesktopElement | undefined,
  app: string,
  ctx: RiskCtx = {},
): StepCheck[] {
  const facts = factsOf(steps, elementOf, app, ctx);
  const { focused, inView = [] } = ctx;
  let dialog = Boolean(ctx.dialogOpen);
  // Without a reported focus the worst is assumed: a password field or terminal in view may have
  // it.
  let focus: Focus = focused
    ? { els: [focused], known: true, secure: Boolean(focused.secure), term: isTerminalEl(focused), pal: false }
    : {
        els: [],
        known: false,
        secure: Boolean(ctx.secureInView || inView.some(({ secure }) => secure)),
        term: facts.termShown,
        pal: false,
      };
  // The order of the steps matters, because each callback reads the focus and dialog that the
  // previous one left behind. The step is judged first and moves the state afterwards.
  return steps.map((step) => {
    const element = step.ref ? elementOf(step.ref) : undefined;
    const check =
      step.action === 'press'
        ? pressRisk(step.keys, focus, dialog, facts)
        : stepRisk(step, element, focus, dialog, facts);
    // Has to be built before dialog is updated below, so that it tells what was open before this
    // step.
    const outcome = { dialog, isNormal: check.risk === 'normal' };
    const chord = step.action === 'press' ? parseCombo(step.keys) : undefined;
    const mayAsk = chord && (isDeleteKey(chord) || isCtrlD(chord)) && !allText(focus);
    // Never goes back to false within a batch. A risky click may have opened a confirmation, so a
    // Return right after it is judged as an answer to that, even if it would be normal by itself.
    dialog ||= check.risk === 'risky' || Boolean(mayAsk);
    focus = nextFocus(step, element, focus, outcome, facts);
    return check;
  });
}

export const stepsRisk = (...given: Parameters<typeof checkSteps>): StepRisk[] =>
  checkSteps(...given).map(({ risk }) => risk);

/** Whether the real mouse could put text into a command line there, or run something. */
export function terminalPointerRisky(
  app: string,
  bundle: string | undefined,
  action: PointerAction | 'select',
  element?: DesktopElement,
  isDrop = false,
  platform?: string,
): boolean {
  const presses = ['click', 'double_click', 'select'].includes(action);
  const pastes = presses && (isPasteLabel(element?.name) || isPasteLabel(element?.value));
  // In a terminal app the whole window counts as command line, so the element matters only for
  // presses.
  if (isTerminalApp(app, bundle))
    return action === 'right_click' || (action === 'drag' && isDrop) || (presses && (isMenuItem(element) || pastes));
  const ide = isIdeApp(app, bundle);
  if (action === 'right_click') return isTerminalEl(element) || (ide && platform === 'win32');
  // In an IDE a drop on a spot without a known element counts too, since the terminal may be
  // there.
  if (action === 'drag') return isDrop && (isTerminalEl(element) || (ide && !element));
  if (!presses || !ide || !element) return false;
  // There is no focus to tell whether a palette is open, so rows in a list are judged by their
  // labels every time.
  const runs = isRiskyButton(element, { isXcode: isXcode(app, bundle), rows: true });
  return pastes || runs || (action === 'double_click' && isJetbrainsRunRow(app, bundle, element));
}
