// Not built yet: the member's card at the top of the More tab.

export function bindMemberAccountCard(): void {}
