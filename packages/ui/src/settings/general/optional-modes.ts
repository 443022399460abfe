import { useAppStore } from '../../frame/app/index.ts';
import { preference } from '../../kit/preferences/index.ts';

/** Whether the optional modes are switched on, in all windows alike. */
export const codingOn = preference('coding-on', false);
export const musicOn = preference('music-on', false);

export function followOptionalModes(): () => void {
  const follow = () => useAppStore.setState({ codingOn: codingOn.get(), musicOn: musicOn.get() });
  follow();
  const ends = [codingOn, musicOn].map((choice) => choice.subscribe(follow));
  return () => {
    for (const end of ends) end();
  };
}
