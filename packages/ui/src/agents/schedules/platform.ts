import { useAppStore } from '../../frame/app/index.ts';

/** For code that runs only where the platform has schedules. */
export const schedules = () => useAppStore.getState().platform!.schedules!;

export const useSchedules = () => useAppStore((app) => app.platform?.schedules);
