/** The frames of one page, as its events report them. */
export interface FrameTree {
  attached(id: string, parent: string): void;
  detached(id: string): void;
  navigated(id: string, address: string): void;
  /** Addresses of the frame and of its parents up to, not including, the main page. */
  chain(id: string): string[];
}

export function frameTree(main: string): FrameTree {
  const frames = new Map<string, { parent: string; address: string }>();
  return {
    attached: (id, parent) => frames.set(id, { parent, address: frames.get(id)?.address ?? 'about:blank' }),
    detached: (id) => frames.delete(id),
    navigated(id, address) {
      const frame = frames.get(id);
      if (frame) frame.address = address;
    },
    chain(id) {
      const addresses: string[] = [];
      for (let frame = frames.get(id); frame && id !== main; frame = frames.get(id)) {
        addresses.push(frame.address);
        id = frame.parent;
      }
      return addresses;
    },
  };
}
