import { type MessageSlotProps, useThreadSlots } from '../slots.ts';

/** What other features have registered for the messages of this role. */
export function MessageSlots({ place, ...props }: MessageSlotProps & { place: 'buttons' | 'extras' }) {
  return useThreadSlots((slots) => slots[place])
    .filter(({ role }) => role === props.message.role)
    .map(({ id, component: Slot }) => <Slot key={id} {...props} />);
}
