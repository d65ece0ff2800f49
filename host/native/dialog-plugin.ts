import type { Dialogs } from './dialogs';
import type { NativePlugin } from './plugin';

/** Shows the questions of web pages in the native dialogs. */
export const createDialogPlugin = (dialogs: Dialogs): NativePlugin => ({
  name: 'Dialog',
  methods: {
    confirm: async ({ message }) => ({
      value: await dialogs.ask({ title: 'Quillbay', text: String(message), accept: '確定' }),
    }),
  },
});
