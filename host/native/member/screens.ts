import { startAccountProfileSync } from '../../../app/src/runtime/member/account-profile-sync';
import { writeMemberProfile } from '../../../app/src/runtime/member/profile';
import type { Dialogs } from '../dialogs';
import type { HostClient } from '../host-client';
import type { MemberView } from './members';

type Profile = { name?: string; avatar?: string };
type Member = { email: string; settings: Record<string, unknown> & { profile?: Profile }; settings_version: number };
/** The session's state. `member` is undefined until a member has signed in. */
type State = { csrf: string; member?: Member };
type SignInView = 'login' | 'register';

export type MemberScreens = ReturnType<typeof createMemberScreens>;
type MemberScreensOptions = { host: HostClient; dialogs: Dialogs; storage: Storage; onClose: () => void };

const AVATAR_PX = 192;
const MAX_NAME_LENGTH = 32;

/** The texts of the screens on which users sign in or create an account, and which other screen each links to. */
const SIGN_IN_VIEWS = {
  login: {
    title: '登入 Quillbay',
    text: '會員資料只存在這台電腦的桌面主機。',
    action: '登入',
    passwordAutocomplete: 'current-password',
    otherView: { label: '建立帳戶', view: 'register' },
  },
  register: {
    title: '建立 Quillbay 帳戶',
    text: '帳戶只存在這台電腦的桌面主機，密碼以加鹽雜湊保存。',
    action: '建立帳戶',
    passwordAutocomplete: 'new-password',
    otherView: { label: '已有帳戶', view: 'login' },
  },
} as const;

function createMemberService(host: HostClient) {
  const readState = () => host.call<State>('members/state');

  /**
   * Sends a request with the session's `csrf` token, and returns the data of the response. If the request fails, throws
   * an error with the service's message. A conflict with newer data is no failure: the response contains that data.
   */
  async function send(path: string, method: 'POST' | 'PUT', body: unknown): Promise<unknown> {
    const { csrf } = await readState();
    const { ok, data } = await host.send(`members/${path}`, { method, body, headers: { 'X-Member-CSRF': csrf } });
    const { conflict, message } = (data ?? {}) as { conflict?: boolean; message?: string };
    if (!ok && !conflict) throw new Error(message ?? '會員服務暫時無法使用。');
    return data;
  }

  return { readState, send };
}

/** Creates an input field with a label around it. */
function createField(dialogs: Dialogs, label: string, attributes: Readonly<Record<string, string>>) {
  const input = dialogs.createElement('input');
  for (const [name, value] of Object.entries(attributes)) input.setAttribute(name, value);
  const labelElement = dialogs.createElement('label', label);
  labelElement.append(input);
  return { labelElement, input };
}

/** Creates the account screens that phones show over the app: sign in, register, and the member's own page. */
export function createMemberScreens({ host, dialogs, storage, onClose }: MemberScreensOptions) {
  const { readState, send } = createMemberService(host);

  /**
   * Shows the screen for signing in or for creating an account. Resolves with "done" after the user has signed in, with
   * the other screen's name if the user switches to that, and with undefined if the user closes the screen.
   */
  function showSignIn(view: SignInView): Promise<SignInView | 'done' | undefined> {
    const { title, text, action, passwordAutocomplete, otherView } = SIGN_IN_VIEWS[view];
    const email = createField(dialogs, '電子郵件', { type: 'email', autocomplete: 'username', required: '' });
    const password = createField(dialogs, '密碼', {
      type: 'password',
      autocomplete: passwordAutocomplete,
      required: '',
      minlength: '8',
    });
    async function signIn(): Promise<'done'> {
      await send(view, 'POST', { email: email.input.value, password: password.input.value });
      return 'done';
    }
    return dialogs.open<SignInView | 'done'>({
      title,
      text,
      parts: [email.labelElement, password.labelElement],
      actions: [
        { label: otherView.label, run: () => otherView.view },
        { label: action, main: true, run: signIn },
      ],
    });
  }

  /**
   * Saves the profile on the device and in the member's account. If the account cannot be updated, throws an error with
   * the message for the user.
   */
  async function saveProfile(member: Member, profile: Profile): Promise<void> {
    // Upload the profile with the pages' own code, but with a separate event target. The page below this screen runs
    // the same code, which would react to these events and upload the profile a second time.
    const events = new EventTarget();
    let syncMessage = '';
    events.addEventListener('airport-member-sync', (event) => {
      syncMessage = (event as CustomEvent<{ text: string }>).detail.text;
    });

    const memberState = { ready: true, available: true, member };
    let isSaved = false;
    const sync = startAccountProfileSync({
      events,
      storage: () => storage,
      client: {
        state: memberState,
        subscribe(listener) {
          listener(memberState);
          return () => {};
        },
        request: (path, body) => send(path.slice(1), 'PUT', body),
        changed() {
          isSaved = true;
        },
      },
    });
    writeMemberProfile(profile, storage, events);
    await sync.flush().finally(sync.dispose);
    if (isSaved) return;
    Object.assign(member, (await readState()).member); // load the account's current data for the user's next attempt
    throw new Error(syncMessage);
  }

  /** Shows the member's own page, until the user saves the profile, signs out or closes it. */
  async function showAccount(member: Member): Promise<void> {
    const profile = member.settings.profile ?? {};
    const name = createField(dialogs, '顯示名稱', { maxlength: String(MAX_NAME_LENGTH), autocomplete: 'nickname' });
    name.input.value = profile.name ?? '';
    const picture = createField(dialogs, '大頭貼', { type: 'file', accept: 'image/*' });

    async function signOut(): Promise<'done'> {
      await send('logout', 'POST', { all_devices: false });
      return 'done';
    }
    async function save(): Promise<'done'> {
      const pictureFile = picture.input.files?.[0];
      const avatar = pictureFile
        ? await createSquareJpeg(pictureFile, dialogs.createElement('canvas'))
        : profile.avatar;
      await saveProfile(member, { name: name.input.value.trim(), ...(avatar ? { avatar } : {}) });
      return 'done';
    }
    await dialogs.open({
      title: '帳戶與安全',
      text: member.email,
      parts: [name.labelElement, picture.labelElement],
      actions: [
        { label: '登出此裝置', run: signOut },
        { label: '儲存', main: true, run: save },
      ],
    });
  }

  /**
   * Shows an account screen, and resolves when the user has closed it. Signed-in members see their own page,
   * whatever `view` is.
   */
  async function showScreenUntilClosed(view: MemberView, { member }: State): Promise<void> {
    if (member) {
      await showAccount(member);
      return;
    }
    const result = await showSignIn(view === 'register' ? 'register' : 'login');
    const wantsOtherView = result === 'login' || result === 'register';
    if (wantsOtherView) await showScreenUntilClosed(result, await readState());
  }

  /** Opens an account screen. Resolves when it is visible. Rejects if the member service cannot be reached. */
  async function open(view: MemberView): Promise<void> {
    const state = await readState();
    showScreenUntilClosed(view, state)
      .catch((error: unknown) => console.error('The member page had to close', error))
      .finally(onClose);
  }

  return { open };
}

/** Crops the middle of a picture to a square, and scales that to the size of the members' pictures. */
async function createSquareJpeg(file: File, canvas: HTMLCanvasElement): Promise<string> {
  const image = await createImageBitmap(file).catch((cause) => {
    throw new Error('無法讀取這張圖片。', { cause });
  });
  const side = Math.min(image.width, image.height);
  const left = (image.width - side) / 2;
  const top = (image.height - side) / 2;
  canvas.width = AVATAR_PX;
  canvas.height = AVATAR_PX;
  canvas.getContext('2d')!.drawImage(image, left, top, side, side, 0, 0, AVATAR_PX, AVATAR_PX);
  return canvas.toDataURL('image/jpeg', 0.85);
}
