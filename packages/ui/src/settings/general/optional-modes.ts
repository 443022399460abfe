import { registerStartStep, useAppStore } from '../../app/index.ts';
import { preference } from '../../preferences/index.ts';

/** Whether the optional modes are switched on, in all windows alike. */
export const codingOn = preference('coding-on', false);
export const musicOn = preference('music-on', false);

registerStartStep('start', () => {
  const follow = () => useAppStore.setState({ codingOn: codingOn.get(), musicOn: musicOn.get() });
  follow();
  const ends = [codingOn, musicOn].map((choice) => choice.subscribe(follow));
  return () => {
    for (const end of ends) end();
  };
});
