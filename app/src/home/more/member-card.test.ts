// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { MemberState } from '../../runtime/member/client';
import { writeMemberProfile } from '../../runtime/member/profile';
import { renderMemberDrawer } from '../page/settings-markup';
import { tabBarMarkup } from '../shell/app-shell-markup';
import { bindMemberAccountCard } from './member-card';

/**
 * The data need not be a real picture: the card checks just the prefix, and the test below fires
 * the error event itself.
 */
const JPEG = 'data:image/jpeg;base64,AAAA';
const byId = <Found extends HTMLElement>(id: string) => document.getElementById(id) as Found;
const message = () => byId('member-drawer-message').textContent;
const picture = () => byId<HTMLImageElement>('app-account-avatar');
/**
 * Looks at the element's own attribute, so an element inside a hidden parent still counts as
 * shown. The attribute works for the SVG icon as well as for HTML elements.
 */
const isShown = (selector: string) => !document.querySelector(selector)!.hasAttribute('hidden');
const UNAVAILABLE = '會員服務暫時無法連線，已下載地圖仍可使用。';

beforeEach(() => {
  // The card reads the member's name and picture from storage, so a profile left by one test would
  // show up in the next.
  localStorage.clear();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  document.body.innerHTML = renderMemberDrawer() + tabBarMarkup();
});

/**
 * Binds the card to a fake client and plugin. The fake calls the listener at once on subscribing,
 * which gives the first rendering. `change` builds a fresh state instead of merging with `first`,
 * so `change({})` means a guest with the service available.
 */
function open(first: Partial<MemberState> = {}) {
  let listener = (_state: MemberState) => {};
  const state = { ready: true, available: true, ...first };
  const client = {
    state,
    subscribe(next: typeof listener) {
      listener = next;
      next(state);
      return () => {};
    },
    request: vi.fn(async () => ({})),
    changed: vi.fn(),
  };
  const members = { open: vi.fn(async (): Promise<unknown> => undefined) };
  bindMemberAccountCard({ client, members, startSync: () => {} });
  return {
    client,
    members,
    change: (next: Partial<MemberState>) => listener({ ready: true, available: true, ...next }),
  };
}

// The rows cover a missing name, a name with spaces around it, and an address with nothing before
// the @, which leaves the name empty and falls back to the default letter.
test.each([
  ['a.lin@example.tw', '', 'a.lin', 'A'],
  ['a.lin@example.tw', ' 林安 ', '林安', '林'],
  ['@example.tw', '', '', '用'],
])('shows the member %s with the name "%s" as "%s" with %s', (email, name, shown, letter) => {
  localStorage.setItem('airport-member-profile-v1', JSON.stringify({ name }));
  open({ member: { email } });
  expect([isShown('#member-drawer-guest'), isShown('#member-drawer-account')]).toEqual([false, true]);
  expect([byId('app-account-name').textContent, byId('app-account-avatar-placeholder').textContent]).toEqual([
    shown,
    letter,
  ]);
  expect(byId('member-drawer-email').textContent).toBe(email);
});

test('does not load a failed picture again, but loads a new one', () => {
  const { change } = open({ member: { email: 'a@b.tw' } });
  const shown = () => [
    isShown('#app-account-avatar'),
    isShown('.app-nav-avatar > img'),
    isShown('.app-nav-avatar > svg'),
  ];
  // A PNG is refused because of its prefix, so the icon stays in the tab bar.
  writeMemberProfile({ name: '', avatar: 'data:image/png;base64,AAAA' });
  expect(shown()).toEqual([false, false, true]);
  writeMemberProfile({ name: '', avatar: JPEG });
  expect(shown()).toEqual([true, true, false]);
  picture().dispatchEvent(new Event('error'));
  // Renders again with the same stored picture, which must stay hidden and without `src` after its
  // error.
  change({ member: { email: 'a@b.tw' } });
  expect([shown(), picture().hasAttribute('src')]).toEqual([[false, false, true], false]);
  writeMemberProfile({ name: '', avatar: `${JPEG}BBBB` });
  expect(shown()).toEqual([true, true, false]);
});

test('opens the member page once after two quick taps, and hides the clicks from other listeners', async () => {
  const outside = vi.fn();
  document.addEventListener('click', outside);
  const { members } = open({ pending: true });
  // Fails in a later task, so the second click arrives while the first opening is still pending.
  // The override holds for one call, so opening the account page afterwards succeeds.
  members.open.mockImplementationOnce(() => new Promise((_done, fail) => setTimeout(fail)));
  const register = document.querySelector<HTMLElement>('[href="/login?view=register"]')!;
  expect(byId('member-drawer-login').textContent).toBe('繼續驗證');
  register.click();
  register.click();
  expect(members.open).toHaveBeenCalledExactlyOnceWith({ view: 'register', dark: false, appearance: 'time' });
  await vi.waitFor(() => expect(message()).toBe('無法開啟會員頁面，請稍後重試。'));
  expect(isShown('.app-member-open-notice')).toBe(true);
  document.querySelector<HTMLElement>('[href="/account"]')!.click();
  expect(members.open).toHaveBeenLastCalledWith({ view: 'account', dark: false, appearance: 'time' });
  // The notice disappears as soon as the next opening starts, before the plugin answers.
  expect([isShown('.app-member-open-notice'), outside.mock.calls.length]).toEqual([false, 0]);
  document.removeEventListener('click', outside);
});

test('logs out once after a double tap, and keeps its message when the service is available again', async () => {
  const { change, client } = open({ member: { email: 'a@b.tw' }, available: false });
  expect(message()).toBe(UNAVAILABLE);
  change({ member: { email: 'a@b.tw' } });
  expect(message()).toBe('');
  const logout = byId<HTMLButtonElement>('member-drawer-logout');
  logout.click();
  logout.click();
  await vi.waitFor(() => expect(message()).toBe('已登出此裝置。'));
  expect(client.request).toHaveBeenCalledExactlyOnceWith('/logout', { all_devices: false });
  // The member is gone and the service available. This rendering may clear the message about the
  // unavailable service, but not the result of the logout.
  change({});
  expect(message()).toBe('已登出此裝置。');
  client.request.mockRejectedValueOnce(new Error('請重新確認帳號。'));
  logout.click();
  await vi.waitFor(() => expect(message()).toBe('請重新確認帳號。'));
});
