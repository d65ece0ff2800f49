import type { Dialogs } from './dialogs';
import type { StandIn } from './stand-in';

/** The pages' questions, in the same dialog as the native side's own. */
export const createDialogPlugin = (dialogs: Dialogs): StandIn => ({
  name: 'Dialog',
  methods: {
    confirm: async ({ message }) => ({
      value: await dialogs.ask({ title: 'Quillbay', text: String(message), accept: '確定' }),
    }),
  },
});
