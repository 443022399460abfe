type Save = () => Promise<boolean>;

const nothingToSave: Save = async () => true;
let save = nothingToSave;

/** Lets an editor save before the window closes; one that can't keeps it open. Gives the function that ends this. */
export function saveBeforeClosing(ask: Save): () => void {
  save = ask;
  return () => {
    if (save === ask) save = nothingToSave;
  };
}

export const allSaved: Save = () => save();
