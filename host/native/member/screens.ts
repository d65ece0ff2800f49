import { startAccountProfileSync } from '../../../app/src/runtime/member/account-profile-sync';
import { writeMemberProfile } from '../../../app/src/runtime/member/profile';
import type { Dialogs } from '../dialogs';
import type { HostClient } from '../host-client';
import type { MemberView } from './members';

type Profile = { name?: string; avatar?: string };
type Member = { email: string; settings: Record<string, unknown> & { profile?: Profile }; settings_version: number };
type State = { csrf: string; member?: Member };
type NextView = MemberView | 'done';

export type MemberScreens = ReturnType<typeof createMemberScreens>;
type MemberScreensOptions = { host: HostClient; dialogs: Dialogs; storage: Storage; onClose: () => void };

const AVATAR_PX = 192;
const MAX_NAME_LENGTH = 32;

const ENTRY = {
  login: {
    title: '登入 Quillbay',
    text: '會員資料只存在這台電腦的桌面主機。',
    action: '登入',
    other: { label: '建立帳戶', view: 'register' },
    password: 'current-password',
  },
  register: {
    title: '建立 Quillbay 帳戶',
    text: '帳戶只存在這台電腦的桌面主機，密碼以加鹽雜湊保存。',
    action: '建立帳戶',
    other: { label: '已有帳戶', view: 'login' },
    password: 'new-password',
  },
} as const;

function createMemberService(host: HostClient) {
  const readState = () => host.call<State>('members/state');

  /**
   * Sends a request with the session's `csrf` token, and returns the service's answer. If the request fails, throws an
   * error with the service's message. A conflict is no failure: its answer is returned, too.
   */
  async function send(path: string, method: 'POST' | 'PUT', body: unknown): Promise<unknown> {
    const { csrf } = await readState();
    const answer = await host.send(`members/${path}`, { method, body, headers: { 'X-Member-CSRF': csrf } });
    const { conflict, message } = (answer.data ?? {}) as { conflict?: boolean; message?: string };
    if (answer.ok || conflict) return answer.data;
    throw new Error(message ?? '會員服務暫時無法使用。');
  }

  return { state: readState, send };
}

function createField(dialogs: Dialogs, label: string, attributes: Readonly<Record<string, string>>) {
  const input = dialogs.createElement('input');
  for (const [name, value] of Object.entries(attributes)) input.setAttribute(name, value);
  const part = dialogs.createElement('label', label);
  part.append(input);
  return { part, input };
}

/** Creates the account screens that phones show over the app: sign in, register, and the member's own page. */
export function createMemberScreens({ host, dialogs, storage, onClose }: MemberScreensOptions) {
  const { state, send } = createMemberService(host);

  async function showEntry(view: 'login' | 'register'): Promise<NextView | undefined> {
    const { title, text, action, other, password: purpose } = ENTRY[view];
    const email = createField(dialogs, '電子郵件', { type: 'email', autocomplete: 'username', required: '' });
    const password = createField(dialogs, '密碼', {
      type: 'password',
      autocomplete: purpose,
      required: '',
      minlength: '8',
    });
    return dialogs.open<NextView>({
      title,
      text,
      parts: [email.part, password.part],
      actions: [
        { label: other.label, run: () => other.view },
        {
          label: action,
          main: true,
          run: async (): Promise<NextView> => {
            await send(view, 'POST', { email: email.input.value, password: password.input.value });
            return 'done';
          },
        },
      ],
    });
  }

  /**
   * Saves the profile on the device and in the member's account. If the account cannot be updated, throws an error with
   * the message for the user.
   */
  async function saveProfile(member: Member, profile: Profile): Promise<void> {
    // The upload is done by the same profile sync as in the pages. Here it runs only once, with events of its own,
    // because the page gets the new profile from the account.
    const events = new EventTarget();
    const current = { ready: true, available: true, member };
    let isSaved = false;
    let syncMessage = '';
    events.addEventListener('airport-member-sync', (event) => (syncMessage = (event as CustomEvent).detail.text));
    const sync = startAccountProfileSync({
      events,
      storage: () => storage,
      client: {
        state: current,
        subscribe(listener) {
          listener(current);
          return () => {};
        },
        request: (path, body) => send(path.slice(1), 'PUT', body),
        changed: () => (isSaved = true),
      },
    });
    writeMemberProfile(profile, storage, events);
    await sync.flush().finally(sync.dispose);
    if (isSaved) return;
    Object.assign(member, (await state()).member); // load the account's current data for the user's next attempt
    throw new Error(syncMessage);
  }

  async function showAccount(member: Member): Promise<NextView | undefined> {
    const { email, settings } = member;
    const profile = settings.profile ?? {};
    const name = createField(dialogs, '顯示名稱', { maxlength: String(MAX_NAME_LENGTH), autocomplete: 'nickname' });
    name.input.value = profile.name ?? '';
    const picture = createField(dialogs, '大頭貼', { type: 'file', accept: 'image/*' });
    return dialogs.open<NextView>({
      title: '帳戶與安全',
      text: email,
      parts: [name.part, picture.part],
      actions: [
        {
          label: '登出此裝置',
          run: async (): Promise<NextView> => {
            await send('logout', 'POST', { all_devices: false });
            return 'done';
          },
        },
        {
          label: '儲存',
          main: true,
          run: async (): Promise<NextView> => {
            const file = picture.input.files?.[0];
            const avatar = file ? await createSquareJpeg(file, dialogs.createElement('canvas')) : profile.avatar;
            const next = { name: name.input.value.trim(), ...(avatar ? { avatar } : {}) };
            await saveProfile(member, next);
            return 'done';
          },
        },
      ],
    });
  }

  async function showScreens(wanted: MemberView, first: State): Promise<void> {
    let view: NextView | undefined = wanted;
    let { member } = first;
    while (view && view !== 'done') {
      view = member ? await showAccount(member) : await showEntry(view === 'register' ? 'register' : 'login');
      if (view && view !== 'done') ({ member } = await state());
    }
  }

  /** Opens an account screen. Resolves when it is visible. Rejects if the member service cannot be reached. */
  async function open(view: MemberView): Promise<void> {
    const first = await state();
    showScreens(view, first)
      .catch((error: unknown) => console.error('The member page had to close', error))
      .finally(onClose);
  }

  return { open };
}

async function createSquareJpeg(file: File, canvas: HTMLCanvasElement): Promise<string> {
  const image = await createImageBitmap(file).catch((cause) => {
    throw new Error('無法讀取這張圖片。', { cause });
  });
  const side = Math.min(image.width, image.height);
  canvas.width = AVATAR_PX;
  canvas.height = AVATAR_PX;
  canvas
    .getContext('2d')!
    .drawImage(image, (image.width - side) / 2, (image.height - side) / 2, side, side, 0, 0, AVATAR_PX, AVATAR_PX);
  return canvas.toDataURL('image/jpeg', 0.85);
}
