/*
 * Puts together the tools that the bots of one library can call, and defines two of them: one
 * creates a bot, the other hands work to a bot that exists. libraryToolset connects memory,
 * screens, group notes and questions to the owner with the library's state and passes them to
 * createToolset, together with these two tools and those the host's options add. Library and run
 * are handed around as functions and called at the time of use, so building the toolset needs
 * neither. What makeBot refuses comes back as text for the model and not as an error.
 */
import { type BotRun, LOCAL_DEVICE } from '@lumivane/core/bots';
import { mt, tx } from '@lumivane/core/i18n';
import { choice, parameters, text } from '../../tool-schema/index.ts';
import type { ToolsetPort, VaultRef } from '../ports/index.ts';
import { oneLine } from '../texts/index.ts';
import { type BotTool, botTool, createToolset } from '../tools/index.ts';
import { emitLine } from './chats/chat-log.ts';
import { askForConnector } from './chats/connector-questions.ts';
import { reportDelegation } from './chats/delegations.ts';
import { groupNote } from './chats/groups.ts';
import { sendToBot } from './chats/handoffs.ts';
import type { Engine, VaultState } from './engine.ts';
import { createBot } from './placement/creating.ts';
import { changeMemory, readMemory } from './placement/memories.ts';
import { useScreen } from './screens/screens.ts';

interface NewBot {
  name?: unknown;
  label?: unknown;
  instructions?: unknown;
}

/** A bot makes a bot, on its owner's word only. The answer is for the model. */
async function makeBot(library: VaultState, run: BotRun, card: NewBot): Promise<string> {
  const { chats, bots, host } = library;
  // Three ways in are closed: a run that did not come from the owner, one that belongs to a chain,
  // and one in the chat of a routine. The origin alone is not enough.
  if (run.origin !== 'owner' || run.chain || chats.get(run.chatId)?.chat.kind === 'routine-run')
    return mt('只有主人亲口让你做的这一轮才能新建 Bot。', 'Only a turn your owner started can create a Bot.');
  const name = oneLine(card.name);
  if (!name) return mt('新 Bot 要有名字。', 'The new Bot needs a name.');
  // Compared after the name was brought to one line, and exactly, so "Ada" and "ada" are two
  // names. Bots are addressed by name in bot_send, where a double would be ambiguous.
  if ([...bots.values()].some(({ bot }) => bot.name === name))
    return mt(
      `已经有叫「${name}」的 Bot 了，换个名字，或者用 bot_send 把事情交给它。`,
      `There is already a Bot called "${name}". Pick another name, or hand it the work with bot_send.`,
    );
  try {
    const { label, instructions } = card;
    const { bot, config } = await createBot(library, { name, label, instructions }, LOCAL_DEVICE);
    // Written into the chat of the bot that was asked, where the line leads to the new bot's main
    // chat if it has one.
    await emitLine(library, run.botId, run.chatId, {
      t: 'line',
      icon: 'group',
      text: tx('新建了 Bot「{name}」', { name }),
      ...(config?.primaryChat && { open: { botId: bot.id, chatId: config.primaryChat } }),
    });
    return mt(
      `新建好了 Bot「${name}」。要它做事就用 bot_send；它的权限和模型由主人在设置里改。`,
      `Created the Bot "${name}". Use bot_send to give it work; your owner changes its permissions and model in settings.`,
    );
  } catch (error) {
    // The cause goes to the log only; the model gets a general answer it can act on by trying
    // other words.
    host.ports.log('bot-create', String(error).slice(0, 300));
    return mt(
      '这个名字或说明不能用，换一个再试。',
      'That name or those instructions cannot be used. Try different ones.',
    );
  }
}

const botCreateTool = (library: VaultState, run: () => BotRun): BotTool =>
  botTool(
    {
      name: 'bot_create',
      label: tx('新建 Bot'),
      description: mt(
        '主人让你新建一个 Bot 时用：给它名字和职责说明。',
        'Creates another bot when your owner asks for one: give it a name and its duties.',
      ),
      parameters: parameters(
        { name: text(mt('名字', 'The name')) },
        { label: text(mt('头衔', 'A short title')), instructions: text(mt('职责说明', 'Its duties')) },
      ),
    },
    // Its duties may be somebody else's words, and it would follow them for good.
    {
      family: 'own',
      effect: 'bot_admin',
      risk: 'high',
      // A run that is tainted is judged at the floor risk; for others the empty answer leaves the
      // high risk set above.
      judge: (_, { tainted }) => (tainted ? { risk: 'floor' } : {}),
    },
    (card) => makeBot(library, run(), card),
  );

/**
 * The arguments come from the model and can have any type. Text that is not a string becomes
 * empty, and any kind but "note" counts as a request, also when it is left out.
 */
const botSendTool = (library: VaultState, run: () => BotRun): BotTool =>
  botTool<{ bot?: unknown; text?: unknown; kind?: unknown }>(
    {
      name: 'bot_send',
      label: tx('交给别的 Bot'),
      description: mt(
        '把一件事交给主人的另一个 Bot，或者告诉它一声。它看不到这段对话，所以要把它需要知道的都写进去。',
        "Hands work to another of your owner's bots, or lets it know something. It does not see this conversation, so write everything it needs.",
      ),
      parameters: parameters(
        {
          bot: text(mt('它的名字', 'Its name')),
          text: text(mt('要它做什么，或者要它知道什么', 'What it is to do or to know')),
        },
        {
          kind: choice(
            ['request', 'note'],
            mt(
              'request：要它做完交回结果；note：只是告诉它',
              'request: it works and hands back a result; note: it only learns of it',
            ),
          ),
        },
      ),
    },
    // Recorded, so that a crash leads to no second handover.
    { family: 'own', effect: 'bot_admin' },
    ({ bot, text: words, kind }) =>
      sendToBot(library, run(), {
        bot: oneLine(bot),
        text: typeof words === 'string' ? words : '',
        kind: kind === 'note' ? 'note' : 'request',
      }),
  );

/** What the bots of a library can do. `library` is asked only once a run begins. */
export function libraryToolset(host: Engine, v: VaultRef, library: () => VaultState): ToolsetPort {
  const { options, ports } = host;
  // A toolset given in the options replaces everything below, the two tools of this module
  // included.
  if (options.toolset) return options.toolset(v);
  // The library is fetched inside the callback, when a report arrives, because asking for it here
  // would be before any run has begun.
  const extra = options.tools?.(v, (...report) => reportDelegation(library())(...report));
  return createToolset({
    ports,
    // Passed as a function so that limits changed on the host later are seen without building the
    // toolset again.
    limits: () => host.limits,
    memory: {
      read: (bot) => readMemory(library(), bot),
      change: (bot, change) => changeMemory(library(), bot, change),
    },
    sets: async () => (await options.sets?.(v)) ?? [],
    skill: extra?.skill,
    place: (run) => groupNote(library(), run.chatId, run.botId),
    useScreen: (...use) => useScreen(library(), ...use),
    askOwner: (...question) => askForConnector(library(), ...question),
    // A run without anybody present is not even offered bot_create, while makeBot still checks the
    // runs that are. Tools from the options come last.
    more: async (context) => [
      botSendTool(library(), context.run),
      ...(context.run().unattended ? [] : [botCreateTool(library(), context.run)]),
      ...((await extra?.more?.(context)) ?? []),
    ],
  });
}
