/*
 * Runs the member card: it switches between guest and account, mirrors the profile picture in the
 * tab bar, opens the native member pages and logs out. State arrives through the client's
 * subscription, while name and picture are read from the stored profile on each rendering. Both a
 * new state and a profile change therefore lead to the same render function. Two flags keep a
 * second tap from starting an opening or a logout that is still running. The markup of the drawer
 * and the tab bar must exist before binding, and `pagehide` ends the subscription.
 */
import { getMemberClient, type MemberClient, type MemberState } from '../../runtime/member/client';
import { startMemberPreferenceSync } from '../../runtime/member/preference-sync';
import { readMemberProfile } from '../../runtime/member/profile';
import { registerPlugin } from '../../runtime/native/native-bridge';

const UNAVAILABLE = '會員服務暫時無法連線，已下載地圖仍可使用。';
const OPEN_FAILED = '無法開啟會員頁面，請稍後重試。';
const NOTICE_MS = 4000;
/**
 * Pictures with another prefix are not shown, so a stored PNG or a web address leaves the initial
 * letter in place.
 */
const AVATAR_PREFIX = 'data:image/jpeg;base64,';
const DEFAULT_INITIAL = '用';

/**
 * Holds empty elements that are filled later through textContent, so a member's name is never
 * parsed as HTML.
 */
const IDENTITY = `<div class="app-account-identity"><span class="app-account-avatar-frame" aria-hidden="true"><img id="app-account-avatar" alt="" hidden /><span id="app-account-avatar-placeholder"></span></span><div><strong id="app-account-name"></strong></div></div>`;

export type MembersPlugin = {
  open(options: { view: 'login' | 'register' | 'account'; dark: boolean; appearance: string }): Promise<unknown>;
};

export type MemberCardOptions = {
  document?: Document;
  events?: EventTarget;
  client?: MemberClient;
  members?: MembersPlugin;
  startSync?: () => void;
};

/** The member's name, or else the part of the email address before the @. */
const displayName = (name: string, email: string): string =>
  name.trim() || email.slice(0, Math.max(0, email.indexOf('@')));

/**
 * Shows the picture, or hides the image if `source` is empty. A hidden image gets no `src`, so it cannot fail to load.
 */
function setPicture(image: HTMLImageElement, source: string): void {
  image.hidden = !source;
  // Assigning `src` makes the browser load the picture again even if the value is the same, so
  // repeated renderings leave an equal one alone.
  if (!source) image.removeAttribute('src');
  else if (image.getAttribute('src') !== source) image.setAttribute('src', source);
}

/**
 * Binds the member card at the top of the More tab. It shows the login for guests, and the name and picture of a
 * member.
 */
export function bindMemberAccountCard({
  document = globalThis.document,
  events = window,
  client = getMemberClient(),
  members = registerPlugin<MembersPlugin>('Members'),
  startSync = startMemberPreferenceSync,
}: MemberCardOptions = {}): void {
  // The cast hides a null result. A missing element of the drawer therefore shows up as a
  // TypeError at its first use, not here.
  const findElement = <Found extends HTMLElement>(id: string) => document.getElementById(id) as Found;
  const card = findElement('member-drawer');
  const guest = findElement('member-drawer-guest');
  const account = findElement('member-drawer-account');
  const emailElement = findElement('member-drawer-email');
  const messageLine = findElement('member-drawer-message');
  const loginLink = findElement('member-drawer-login');
  const logoutButton = findElement<HTMLButtonElement>('member-drawer-logout');

  account.querySelector('h3')?.remove();
  document.getElementById('member-drawer-sync')?.remove();
  // Must come before the lookups of the name, picture and initial below, because this markup
  // creates them. The existing email element is then moved next to the name.
  account.insertAdjacentHTML('afterbegin', IDENTITY);
  const nameElement = findElement('app-account-name');
  nameElement.after(emailElement);
  const picture = findElement<HTMLImageElement>('app-account-avatar');
  const initialLetterElement = findElement('app-account-avatar-placeholder');
  const tabPicture = document.querySelector<HTMLImageElement>('.app-nav-avatar > img')!;
  const tabIcon = document.querySelector<SVGElement>('.app-nav-avatar > svg')!;
  const notice = document.createElement('p');
  notice.className = 'app-member-open-notice';
  notice.setAttribute('role', 'status');
  notice.hidden = true;
  document.body.append(notice);

  let state: MemberState = client.state;
  // The exact source that failed last. A rendering skips this picture, and a different one is
  // tried again.
  let failedPicture = '';
  let isOpening = false;
  let isLoggingOut = false;
  let noticeTimer: ReturnType<typeof setTimeout> | undefined;

  function showProfilePicture(source: string): void {
    setPicture(picture, source);
    initialLetterElement.hidden = source !== '';
    showTabPicture(source);
  }
  const hideProfilePicture = () => showProfilePicture('');
  function showTabPicture(source: string): void {
    setPicture(tabPicture, source);
    tabIcon.toggleAttribute('hidden', source !== '');
  }

  // May run at any time and any number of times, since it derives the card from `state`, the
  // stored profile and `isLoggingOut`.
  function render(): void {
    const { ready, available, member, pending: isVerificationPending } = state;
    guest.hidden = Boolean(member);
    account.hidden = !member;
    emailElement.textContent = member?.email ?? '';
    if (member) renderProfile(member.email);
    else hideProfilePicture();
    loginLink.textContent = isVerificationPending ? '繼續驗證' : '登入';
    logoutButton.disabled = isLoggingOut;
    if (ready && !available) messageLine.textContent = UNAVAILABLE;
    else if (messageLine.textContent === UNAVAILABLE) messageLine.textContent = '';
  }

  function renderProfile(memberEmail: string): void {
    const profile = readMemberProfile();
    const shownName = displayName(profile.name, memberEmail);
    nameElement.textContent = shownName;
    // Spreading splits the name by code points, so a character outside the basic plane is not cut
    // in half. "a.lin" gives "A"; an empty name has no first character and gives the default.
    initialLetterElement.textContent = [...shownName][0]?.toUpperCase() ?? DEFAULT_INITIAL;
    const avatar = profile.avatar ?? '';
    const isUsable = avatar.startsWith(AVATAR_PREFIX) && avatar !== failedPicture;
    if (isUsable) showProfilePicture(avatar);
    else hideProfilePicture();
  }

  function hideNotice(): void {
    clearTimeout(noticeTimer);
    notice.hidden = true;
  }

  async function openMemberPage(address: URL): Promise<void> {
    if (isOpening) return;
    isOpening = true;
    messageLine.textContent = '';
    hideNotice();
    // Any other value of `view`, or none, means the login. The path /account takes precedence over
    // this below.
    const loginView = address.searchParams.get('view') === 'register' ? 'register' : 'login';
    try {
      await members.open({
        view: address.pathname === '/account' ? 'account' : loginView,
        dark: document.documentElement.classList.contains('night'),
        appearance: globalThis.airportAppAppearance?.mode ?? 'time',
      });
    } catch (cause) {
      console.warn('The member page could not be opened', cause);
      messageLine.textContent = OPEN_FAILED;
      notice.textContent = OPEN_FAILED;
      notice.hidden = false;
      // The next opening calls hideNotice first, which cancels this timer, so an old timer cannot
      // hide a newer notice early.
      noticeTimer = setTimeout(hideNotice, NOTICE_MS);
    } finally {
      isOpening = false;
    }
  }

  async function logOut(): Promise<void> {
    if (isLoggingOut) return;
    isLoggingOut = true;
    // Disables the button while the request runs; the rendering in `finally` enables it again,
    // after success and failure alike.
    render();
    try {
      await client.request('/logout', { all_devices: false });
      await client.changed(); // loads the account's new state
      messageLine.textContent = '已登出此裝置。';
    } catch (cause) {
      console.warn('The logout has failed', cause);
      // Shown to the member as it is, so the client's errors need a readable message.
      messageLine.textContent = (cause as Error).message;
    } finally {
      isLoggingOut = false;
      render();
    }
  }

  // Capturing, so that the handler for external links does not receive these clicks.
  card.addEventListener(
    'click',
    (event) => {
      const link = (event.target as Element).closest('a');
      const address = link && URL.canParse(link.href) ? new URL(link.href) : undefined;
      // Without a link or with an unparsable address, `address` is undefined and its origin
      // differs from the page's, so the click passes on untouched. The same happens to links to
      // other sites and other paths.
      if (address?.origin !== location.origin || !['/login', '/account'].includes(address.pathname)) return;
      event.preventDefault();
      event.stopPropagation();
      void openMemberPage(address);
    },
    true,
  );
  logoutButton.addEventListener('click', () => void logOut());
  picture.addEventListener('error', () => {
    // Must be read before hiding, which removes `src`. Without a `src`, the earlier failure is
    // kept.
    failedPicture = picture.getAttribute('src') ?? failedPicture;
    hideProfilePicture();
  });
  tabPicture.addEventListener('error', () => showTabPicture(''));
  events.addEventListener('airport-member-profile-changed', render);
  const unsubscribe = client.subscribe((next) => {
    state = next;
    render();
  });
  events.addEventListener(
    'pagehide',
    () => {
      hideNotice();
      notice.remove();
      unsubscribe();
      events.removeEventListener('airport-member-profile-changed', render);
    },
    { once: true },
  );
  startSync();
}
