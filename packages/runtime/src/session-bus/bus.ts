import { type EventEmitter, once } from 'node:events';
import { Message, type MessageBus, sessionBus, Variant } from '@jellybrick/dbus-next';
import { BROKER } from './index.ts';

/** `complain` hears of what goes wrong there later. */
export async function joinSession(complain: (why: string) => void = () => {}): Promise<MessageBus> {
  const bus = sessionBus();
  const events: EventEmitter = bus;
  await once(events, 'connect');
  events.on('error', (error) => complain(error.message));
  return bus;
}

/** Has the bus pass on signals that fit. */
export const hearSignals = (bus: MessageBus, which: string): Promise<unknown> =>
  bus.call(new Message({ ...BROKER, member: 'AddMatch', signature: 's', body: [`type='signal',${which}`] }));

/** What one object offers on the bus: values and functions, each with the signature of what it gives. */
export interface Service {
  name: string;
  properties: Record<string, [signature: string, value: () => unknown]>;
  methods: Record<string, [signature: string, run: (...args: never[]) => unknown[]]>;
}

const propertiesName = 'org.freedesktop.DBus.Properties';

/** Answers calls for the objects at these paths until the result is called. */
export function offer(bus: MessageBus, objects: Record<string, Service>): () => void {
  const read = ({ properties }: Service, name: string) => {
    const [signature, value] = properties[name] ?? [];
    if (!signature || !value) throw new Error(`No property ${name}.`);
    return new Variant(signature, value());
  };

  const answer = (service: Service, { interface: asked, member = '', body }: Message): [string, unknown[]] => {
    if (asked === propertiesName && member === 'Get') return ['v', [read(service, String(body[1]))]];
    if (asked === propertiesName && member === 'GetAll') {
      const all = Object.keys(service.properties).map((name) => [name, read(service, name)]);
      return ['a{sv}', [Object.fromEntries(all)]];
    }
    const [signature, run] = service.methods[member] ?? [];
    if (signature === undefined || !run) throw new Error(`No method ${member}.`);
    return [signature, run(...(body as never[]))];
  };

  const handler = (call: Message): boolean => {
    const service = objects[call.path ?? ''];
    if (!service) return false;
    try {
      bus.send(Message.newMethodReturn(call, ...answer(service, call)));
    } catch (error) {
      bus.send(Message.newError(call, 'org.freedesktop.DBus.Error.Failed', (error as Error).message));
    }
    return true;
  };
  bus.addMethodHandler(handler);
  return () => bus.removeMethodHandler(handler);
}
