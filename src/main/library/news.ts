/** Library files that changed. `outside` is another program, or a person in the file manager. */
export interface LibraryChange {
  paths: string[];
  by: 'application' | 'outside';
  /** The page that wrote, where one did. */
  page?: number;
}

type Listener<T> = (news: T) => void;

/** Who wants to hear of something; a listener that throws does not keep it from the next. */
export function createNews<T>() {
  const listeners = new Set<Listener<T>>();
  return {
    on(listener: Listener<T>): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    tell(news: T): void {
      for (const listener of listeners) {
        try {
          listener(news);
        } catch (error) {
          console.error(error);
        }
      }
    },
  };
}
