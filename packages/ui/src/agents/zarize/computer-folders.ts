import { create } from 'zustand';

interface Asking {
  done: (folder: string | null) => void;
}

/** The question for a folder of the computer, while a phone's user looks for one. */
export const useFolderQuestion = create<{ asking?: Asking }>(() => ({}));

/** A phone has no dialog of the computer's; it looks through the folders itself. */
export function askForComputerFolder(): Promise<string | null> {
  useFolderQuestion.getState().asking?.done(null);
  return new Promise((resolve) => {
    const done = (folder: string | null) => {
      useFolderQuestion.setState({ asking: undefined });
      resolve(folder);
    };
    useFolderQuestion.setState({ asking: { done } });
  });
}
