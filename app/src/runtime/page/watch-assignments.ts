/** Scripts that assign a property send no event. This tells of each assignment; the answer ends the watching. */
export function watchAssignments<Target extends object>(
  target: Target,
  name: keyof Target & string,
  assigned: () => void,
): () => void {
  const own = Object.getOwnPropertyDescriptor(target, name);
  const inherited = inheritedProperty(target, name);
  if (own?.configurable === false || !inherited?.get || !inherited.set) return () => undefined;
  const { get, set } = inherited;
  Object.defineProperty(target, name, {
    configurable: true,
    enumerable: inherited.enumerable ?? true,
    get: () => get.call(target),
    set(value: unknown) {
      set.call(target, value);
      assigned();
    },
  });
  return () => {
    if (own) Object.defineProperty(target, name, own);
    else Reflect.deleteProperty(target, name);
  };
}

function inheritedProperty(target: object, name: string): PropertyDescriptor | undefined {
  for (let owner = Object.getPrototypeOf(target); owner; owner = Object.getPrototypeOf(owner)) {
    const property = Object.getOwnPropertyDescriptor(owner, name);
    if (property) return property;
  }
  return undefined;
}
