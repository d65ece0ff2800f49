import type { Dialogs } from './dialogs';
import type { StandIn } from './stand-in';

/** Shows the questions of web pages in the native dialogs. */
export const createDialogPlugin = (dialogs: Dialogs): StandIn => ({
  name: 'Dialog',
  methods: {
    confirm: async ({ message }) => ({
      value: await dialogs.ask({ title: 'Quillbay', text: String(message), accept: '確定' }),
    }),
  },
});
