import type { Dialogs } from './dialogs';
import type { NativePlugin } from './plugin';

/** Shows the app's yes-or-no questions as native dialogs, in place of the browser's `confirm`. */
export const createDialogPlugin = (dialogs: Dialogs): NativePlugin => ({
  name: 'Dialog',
  methods: {
    confirm: async ({ message }) => ({
      value: await dialogs.ask({ title: 'Quillbay', text: String(message), accept: '確定' }),
    }),
  },
});
