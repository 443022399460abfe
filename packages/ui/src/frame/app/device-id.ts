import { newId } from '@lumivane/core/formats';
import { preference } from '../../kit/preferences/index.ts';
import { registerStartStep } from './start-steps.ts';

/** The home of the data folder; `isCopy` once that was copied here from another one. */
const home = preference('data-home', { id: '', isCopy: false });

registerStartStep('start', ({ deviceHome }) => {
  deviceHome?.().then((id) => {
    const former = home.get();
    if (id && id !== former.id) home.set({ id, isCopy: former.id !== '' });
  }, console.warn);
  return undefined;
});

/**
 * The id by which this device names its own files in a library. A copy of the data folder takes another one, or two
 * devices would write the same files.
 */
export function ownDeviceId(name: string): () => string {
  const own = preference(name, '', (id) => (typeof id === 'string' && /^\w+$/.test(id) ? id : undefined));
  const madeAt = preference<string>(`${name}-home`, '');
  return () => {
    const { id, isCopy } = home.get();
    if (madeAt.get() !== id) {
      if (isCopy) own.set('');
      madeAt.set(id);
    }
    if (!own.get()) own.set(newId());
    return own.get();
  };
}
