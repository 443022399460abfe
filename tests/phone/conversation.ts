/*
 * Lets a test take the model's place: it calls the phone tools itself, reads their results as text
 * and decides how the user answers. `startConversation` joins a new test phone, a runner and the
 * tools, while `converse` takes a phone and a runner that exist already. Tool calls pass through
 * `call`, which notes the screen shown last, and `act` builds on that.
 */
import {
  createPhoneRunner,
  type PhoneCard,
  type PhoneChoice,
  type PhoneRoute,
  type PhoneRunner,
  type PhoneStep,
  type PhoneToolName,
  type PhoneToolOptions,
} from '../../packages/ai/src/phone/index.ts';
import { startTestPhone, type TestPhone, type TestPhoneOptions } from '../harness/index.ts';

export interface Conversation {
  phone: TestPhone;
  runner: PhoneRunner;
  /** The cards that the user saw. */
  cards: (PhoneCard | PhoneChoice)[];
  /** What the user answers from now on. */
  answer: { ask: 'allow' | 'deny' | 'allowAll'; choose(card: PhoneChoice): Promise<string | null> };
  /** What the tool tells the model; failures begin with `Error: `. */
  call(tool: PhoneToolName, args?: Record<string, unknown>, signal?: AbortSignal): Promise<string>;
  /** The id of the last call. */
  latest(): string;
  /** Acts on the screen that the last result showed. */
  act(...steps: PhoneStep[]): Promise<string>;
}

/**
 * Counts over all conversations of the module, so ids don't repeat. `latest` is right only while
 * no other conversation has called since.
 */
let calls = 0;

/** An agent with a phone, without a model: the test decides what it does. */
export function converse(phone: TestPhone, runner: PhoneRunner, options: Partial<PhoneToolOptions> = {}): Conversation {
  const cards: Conversation['cards'] = [];
  const answer: Conversation['answer'] = { ask: 'allowAll', choose: async () => null };
  const tools = runner.tools({
    sid: 'chat',
    denied() {},
    bypass: () => false,
    level: () => 'all',
    canSee: () => false,
    async ask(card) {
      cards.push(card);
      // A card without an allow-all label can't take that answer, so it gets a plain allow. A
      // denial stays a denial.
      return card.allLabel === null && answer.ask === 'allowAll' ? 'allow' : answer.ask;
    },
    choose(card) {
      cards.push(card);
      return answer.choose(card);
    },
    ...options,
  });
  let shown = 0;
  const call: Conversation['call'] = async (name, args = {}, signal) => {
    const tool = tools.find((one) => one.name === name)!;
    try {
      const { content } = await tool.execute(`call ${++calls}`, args, signal);
      const text = content.map((part) => (part.type === 'text' ? part.text : '[image]')).join('\n');
      // A result without an id keeps the former one, and so does a failed call.
      shown = Number(/snapshot_id (\d+)/.exec(text)?.[1] ?? shown);
      return text;
    } catch (error) {
      return `Error: ${(error as Error).message}`;
    }
  };
  const latest = () => `call ${calls}`;
  return {
    phone,
    runner,
    cards,
    answer,
    call,
    latest,
    act: (...steps) => call('phone_act', { snapshot_id: shown, steps }),
  };
}

export async function startConversation(
  phoneOptions?: TestPhoneOptions,
  options?: Partial<PhoneToolOptions>,
): Promise<Conversation> {
  const phone = await startTestPhone(phoneOptions);
  return converse(phone, runnerFor(phone), options);
}

/**
 * The learned ways lie with the phone, not the runner, so a second runner for the same phone loads
 * them from the same place.
 */
export const runnerFor = (phone: TestPhone): PhoneRunner =>
  createPhoneRunner(phone.native, {
    remote: true,
    routes: {
      load: () => phone.answer('routes', { op: 'load' }) as Promise<{ on: boolean; routes: PhoneRoute[] }>,
      save: (route) => phone.answer('routes', { op: 'save', route }),
      remove: (id) => phone.answer('routes', { op: 'remove', id }),
    },
  });
