/*
 * Plays people who write, answer and interfere in one conversation while windows, phones, lines,
 * disk and process fail around them, then checks what is left. Acts are drawn by chance with
 * pauses between them, and each one notes in shared records what it may have caused: who may hold
 * a message, what was rewound, which reports may be gone. After a calm phase the pages are
 * compared with the chat file, the process is restarted, and they are compared again. Each message
 * is then looked for in the chat, in the drafts and in copies of the file.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { CHATS, createComputer, type Programs } from './computer.ts';
import { CHAT, KEY, type Page } from './pages.ts';

/** What may go wrong, or be done, in a seed beside sending and answering. */
export const KINDS = [
  ...(['withdraw', 'stop', 'rewind', 'windows', 'phones', 'lines', 'disk', 'process'] as const),
  'reports',
] as const;
export type Kind = (typeof KINDS)[number];

interface Said {
  role: string;
  text: string;
}

const questionsOf = (messages: readonly Said[]) =>
  messages.filter(({ role }) => role === 'user').map(({ text }) => text);

/** By question, all that was answered to it. */
function answersOf(messages: readonly Said[]): Map<string, string> {
  // Pieces in a row are joined: after m0, "a" and "b" give m0 the answer "ab". A question without
  // an answer has no entry, and what comes before the first question stands under the empty text.
  const answers = new Map<string, string>();
  let question = '';
  for (const { role, text } of messages)
    if (role === 'user') question = text;
    else answers.set(question, (answers.get(question) ?? '') + text);
  return answers;
}

/** The same in the model's history. */
const answersIn = (history: readonly { role: string; content: unknown }[]): Map<string, string> =>
  answersOf(
    history
      .filter(({ role }) => role === 'user' || role === 'assistant')
      .map(({ role, content }) => ({
        role,
        text: Array.isArray(content) ? content.map(({ text = '' }) => text).join('') : String(content),
      })),
  );

interface Options {
  /** In place of the seed's own choice. */
  only?: Kind[] | undefined;
  steps: number;
  /** Notes also what pages and the main process say to each other. */
  isLoud?: boolean;
}

/** Plays one seed, and tells what went wrong for the people who talk there. */
export async function play(programs: Programs, seed: number, folder: string, { only, steps, isLoud }: Options) {
  const log: string[] = [];
  const computer = createComputer(programs, seed, folder, isLoud ? (text) => void log.push(text) : undefined);
  const { clock, chance, disk, phones, windows } = computer;
  const note = (text: string) => void log.push(`${clock.now() % 1e7} ${text}`);
  // Drawn even when `only` replaces it, so that the draws which follow are the same for a seed
  // either way.
  const own = KINDS.filter(() => chance(3) === 0);
  const kinds = only ?? own;
  /** Phones go on where the computer shows nothing. */
  const windowCount = chance(4) > 0 ? 3 : 0;

  const pages = (): Page[] => [...windows.values(), ...phones];
  // Gives undefined while no page shows the conversation; the acts then do nothing, but the step
  // still counts.
  const any = () => {
    const shown = pages().filter(({ ui }) => ui);
    return shown[chance(shown.length)] as (Page & { ui: NonNullable<Page['ui']> }) | undefined;
  };
  /** After Stop a report waits for the next message. */
  const waitingIn = ({ queued, stopped }: ReturnType<NonNullable<Page['ui']>['sessionOf']>) =>
    queued.filter(({ auto }) => !auto || !stopped);
  // All windows count as one device, so a message that comes back in another window is not in a
  // strange box.
  const device = (page: Page) => (page.name.startsWith('window') ? 'computer' : page.name);

  // Reads with Node's own `fs`, past the simulated disk, so it takes no simulated time and works
  // while that disk is full.
  const readChat = (name = `${CHAT}.json`) => JSON.parse(readFileSync(join(folder, CHATS, name), 'utf8'));
  const readQuestions = (name: string) => questionsOf(readChat(name).messages);
  const said = () => readQuestions(`${CHAT}.json`);

  // The texts m0, m1 and so on are unique, and serve as the messages' identities in all records
  // below.
  const sent: string[] = [];
  /** By message, the devices that may have it in their boxes: its writer's, and whose user took it. */
  const takers = new Map<string, Set<string>>();
  // Holds the questions that came after one rewound to. They may vanish from chat and boxes
  // without counting as lost.
  const rewound = new Set<string>();
  /** By question, whether the process has ended before a rewind to it was saved: then it stands there again. */
  const rewinds = new Map<string, boolean>();
  /** By message, in whose box it has come back. */
  const boxes = new Map<string, Set<string>>();
  // Several messages can come back into one draft with blank lines between them: "m1\n\nm4" puts
  // both m1 and m4 in this box.
  function look(text: string, where: string): void {
    for (const part of text.split('\n\n').filter(Boolean)) boxes.set(part, (boxes.get(part) ?? new Set()).add(where));
  }

  function send(): void {
    const page = any();
    if (!page) return;
    const { ui } = page;
    // Has to come before the new text replaces the draft, or a message that had come back there
    // would later seem lost.
    look(ui.draftOf(KEY).text, device(page));
    const text = `m${sent.length}`;
    sent.push(text);
    takers.set(text, new Set([device(page)]));
    note(`${page.name} sends ${text}${ui.sessionOf(KEY).running ? ' (running)' : ''}`);
    ui.setDraftText(KEY, text);
    ui.sendDraft(KEY, ui.takeDraft(KEY));
  }
  function answer(): void {
    const page = any();
    const card = page?.ui.useApprovalList.getState().list[0]?.card;
    if (!page || !card) return;
    note(`${page.name} answers card ${card.id}`);
    void page.ui.answerApproval(KEY, card.id, chance(3) > 0 ? 'allow' : 'deny');
  }
  function withdraw(): void {
    const page = any();
    // Reports also wait in the queue, marked `auto`; people withdraw only what people wrote.
    const item = page?.ui.sessionOf(KEY).queued.find(({ auto }) => !auto);
    if (!page || !item) return;
    note(`${page.name} withdraws ${item.text}`);
    // Noted before the call, since the text may come back to this device though another wrote it.
    takers.get(item.text)!.add(device(page));
    void page.ui.withdrawQueued(KEY, item.id);
  }
  function stop(): void {
    const page = any();
    if (!page?.ui.sessionOf(KEY).running) return;
    note(`${page.name} stops`);
    void page.ui.stopTurn(KEY);
  }
  async function rewind(): Promise<void> {
    // Until all pages know what was said.
    await clock.pass(300);
    const page = any();
    if (!page || page.ui.sessionOf(KEY).running) return;
    const { messages } = page.ui.sessionOf(KEY);
    const questions = messages.filter(({ role }) => role === 'user');
    const question = questions[chance(questions.length)];
    // Passes over reports, which stand among the questions but have no writer and so no box to
    // return to.
    if (!question || !takers.has(question.text)) return;
    note(`${page.name} rewinds to ${question.text}`);
    takers.get(question.text)!.add(device(page));
    // With m0, m1 and m2, a rewind to m1 puts m2 here. m1 itself should come back to the box of
    // this device, which is why it gets a taker instead.
    for (const { text } of questions.slice(questions.indexOf(question) + 1)) rewound.add(text);
    rewinds.set(question.text, rewinds.get(question.text) ?? false);
    // The index counts all messages, answers included, not just the questions.
    page.ui.rewindChat(KEY, messages.indexOf(question), { chat: true }).catch(() => {});
  }
  function renewWindow(): void {
    const window = [...windows.keys()][chance(windows.size)];
    if (!window) return;
    const way = (['close', 'reload', 'destroy'] as const)[chance(3)]!;
    note(`window ${window.id}: ${way}`);
    void window[way]();
    // A closed or destroyed window is made up for by a new one; a reloaded one stays.
    if (way !== 'reload') computer.openWindow();
  }
  function renewPhone(): void {
    const phone = phones[chance(phones.length)]!;
    const isKilled = chance(2) === 0;
    note(`${phone.name} ${isKilled ? 'is killed' : 'reloads'}`);
    phone.reload(isKilled);
  }
  function breakLine(): void {
    const page = pages()[chance(pages().length)]!;
    const phone = phones.find((each) => each === page);
    // Only a phone's line can fall silent, and only a phone can be away afterwards, so that its
    // attempts to connect fail for a while.
    const isSilent = phone !== undefined && chance(3) === 0;
    note(`${page.name}: its line ${isSilent ? 'falls silent' : 'breaks'}`);
    if (isSilent) page.line?.fallSilent();
    else page.line?.break();
    if (!phone || chance(2) === 0) return;
    const ms = [2000, 20_000, 200_000][chance(3)]!;
    phone.isAway = true;
    note(`${phone.name} is away for ${ms}`);
    clock.add(ms, () => {
      phone.isAway = false;
    });
  }
  function fillDisk(): void {
    disk.isFull = true;
    const ms = [300, 3000, 15_000][chance(3)]!;
    note(`the disk is full for ${ms}`);
    clock.add(ms, () => {
      disk.isFull = false;
    });
  }
  const reports: string[] = [];
  // The full stop keeps titles apart in a search: "Ended: r1." is not part of "Ended: r10.".
  const reportOf = (title: string) => `Ended: ${title}.`;
  /** Those that were on their way to the disk when the process was killed. */
  const ended = new Set<string>();
  function report(): void {
    const title = `r${reports.length}`;
    reports.push(title);
    note(`a command reports ${title}`);
    computer.report(title, reportOf(title));
  }
  async function killProcess(): Promise<void> {
    note('the process is killed');
    // Has to look at the file before the kill: a question that still stands there shows that its
    // rewind was not saved.
    for (const text of rewinds.keys()) if (said().includes(text)) rewinds.set(text, true);
    // A report that the file does not have as said comes again.
    const forgotten = reports.filter((title) => !said().includes(title)).map(reportOf);
    // Changes the computer's own list in place. A report that comes again may begin a second turn,
    // and without this it would count as having run twice.
    computer.begun.splice(0, Infinity, ...computer.begun.filter((text) => !forgotten.includes(text)));
    computer.kill();
    await clock.pass([100, 3000, 30_000][chance(3)]!);
    computer.start();
    // Only windows are opened again. The phones have lived on, and have to find the new process by
    // themselves.
    for (let count = 0; count < windowCount; count++) computer.openWindow();
  }

  const acts: Record<Kind, () => unknown> = {
    ...{ withdraw, stop, rewind, windows: renewWindow, phones: renewPhone, lines: breakLine, disk: fillDisk },
    // Notes the reports missing from the file at this moment, which are excused later. The restart
    // at the end calls `killProcess` directly, so a report lost there is a fault.
    process() {
      for (const title of reports) if (!JSON.stringify(readChat()).includes(reportOf(title))) ended.add(title);
      return killProcess();
    },
    reports: report,
  };
  // Sending has three places and answering one, beside one for each kind: with two kinds, half of
  // the steps send.
  const events = [send, send, send, answer, ...kinds.map((kind) => acts[kind])];

  for (let count = 0; count < windowCount; count++) computer.openWindow();
  await clock.pass(3000);
  for (let step = 0; step < steps; step++) {
    await events[chance(events.length)]!();
    // All four pauses are worked out before one is picked, so each step uses the same number of
    // draws here.
    await clock.pass([0, chance(50), chance(400), chance(4000)][chance(4)]!);
  }

  // From here on nothing goes wrong any more, and every card is answered.
  note('calm');
  // A page that does not show the conversation yet counts as busy, so the calm phase waits for it
  // too.
  const isBusy = () =>
    pages().some(({ ui }) => !ui || ui.sessionOf(KEY).running || waitingIn(ui.sessionOf(KEY)).length > 0);
  async function calmDown(): Promise<void> {
    // Gives up after 60 rounds, 180 seconds of simulated time, so that a turn which never ends
    // becomes a fault and not an endless loop.
    for (let tries = 0; tries < 60 && isBusy(); tries++) {
      answer();
      await clock.pass(3000);
    }
    await clock.pass(10_000);
  }
  // Longer than the longest absence of 200 seconds, so phones are back and the disk has room
  // before the judging.
  await clock.pass(210_000);
  await calmDown();
  note('end');

  const faults: string[] = [];
  function judgePages(): void {
    for (const page of pages()) {
      const session = page.ui?.sessionOf(KEY);
      if (!session) {
        faults.push(`no chat: ${page.name} does not show it`);
        continue;
      }
      // Drafts are looked at in both rounds, so a message that comes back only after the restart
      // is found as well.
      look(page.ui!.draftOf(KEY).text, device(page));
      if (session.running) faults.push(`runs on: ${page.name} takes the turn for running`);
      const waiting = waitingIn(session).map(({ text }) => text);
      if (waiting.length > 0) faults.push(`waits on: ${page.name} has ${waiting}`);
      const shown = questionsOf(session.messages);
      if (shown.join() !== said().join()) faults.push(`differs: ${page.name} shows ${shown}, the file has ${said()}`);
    }
  }
  /** Whether what the model has said stands there whole, and once. */
  function judgeAnswers(): void {
    const { messages, transcript = [] } = readChat();
    const heard = answersIn(transcript);
    const inFile = answersOf(messages);
    // Compares only questions that the model's history still has; without a transcript nothing is
    // compared here.
    for (const [question, text] of inFile)
      if (heard.has(question) && text !== heard.get(question))
        faults.push(`answer: to ${question} the file has "${text}", the model said "${heard.get(question)}"`);
    for (const { name, ui } of pages())
      for (const [question, text] of answersOf(ui?.sessionOf(KEY).messages ?? []))
        if (inFile.has(question) && inFile.get(question) !== text)
          faults.push(`answer: to ${question} ${name} shows "${text}", the file has "${inFile.get(question)}"`);
  }
  judgePages();
  judgeAnswers();
  // The next day all is opened anew, and what a page has kept for that comes back.
  const saidByPeople = () => said().filter((text) => takers.has(text));
  // Leaves reports out, since one that was still waiting may enter the chat after the restart.
  const before = saidByPeople();
  await killProcess();
  for (const phone of phones) phone.reload();
  await clock.pass(20_000);
  // A report that nobody has heard begins a turn.
  await calmDown();
  judgePages();
  if (saidByPeople().join() !== before.join())
    faults.push(`changes: the next day the file has ${said()}, not ${before}`);
  // Any other visible file in the folder counts as a copy of the chat, and is a fault in itself.
  const others = readdirSync(join(folder, CHATS)).filter((name) => name !== `${CHAT}.json` && !name.startsWith('.'));
  if (others.length > 0) faults.push(`copies: there is also ${others}`);
  // People are told of them.
  const copied = others.flatMap((name) => readQuestions(name));
  // Each message should be in one place. If m3 is not in the chat, it may be in one box; in two it
  // is a fault, and in none it is lost, unless it was rewound or stands in a copy.
  for (const text of sent) {
    const times = before.filter((each) => each === text).length;
    const places = [...(boxes.get(text) ?? [])];
    // A box is strange when its device neither wrote the message, nor withdrew it, nor rewound to
    // it.
    const strangers = places.filter((place) => !takers.get(text)!.has(place));
    if (strangers.length > 0)
      faults.push(`strange: ${text} of ${[...takers.get(text)!]} is in the box of ${strangers}`);
    if (times > 1) faults.push(`doubled: ${text} stands ${times} times`);
    // A message after a rewound question, or one whose rewind was lost with the process, may be in
    // both places.
    if (times > 0 && places.length > 0 && !rewound.has(text) && !rewinds.get(text))
      faults.push(`both: ${text} is said, and in the box of ${places}`);
    if (times === 0 && places.length > 1 && !rewinds.get(text)) faults.push(`boxes: ${text} is in those of ${places}`);
    if (times === 0 && places.length === 0 && !rewound.has(text) && !copied.includes(text))
      faults.push(`lost: ${text} is nowhere`);
  }
  // After Stop one waits in the file.
  const heard = `${computer.requests.flat()}${JSON.stringify(readChat())}`;
  for (const title of reports)
    if (!heard.includes(reportOf(title)) && !ended.has(title)) faults.push(`not reported: ${title}`);
  // Names each repeated text once: a, b, a, a gives a.
  const twice = (all: string[]) => [...new Set(all.filter((each, index) => all.indexOf(each) !== index))];
  for (const questions of computer.requests)
    if (twice(questions).length > 0) faults.push(`heard twice: ${twice(questions)} in one request`);
  if (twice(computer.begun).length > 0) faults.push(`ran twice: ${twice(computer.begun)}`);
  computer.kill();
  // The pages are judged twice, so the same fault can come up again; the set keeps one of each.
  return { faults: [...new Set(faults)], kinds, log };
}
