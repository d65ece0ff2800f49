/**
 * Calls back whenever a script assigns the property, for which browsers have no event. Returns a function that stops
 * this.
 */
export function watchAssignments<Target extends object>(
  target: Target,
  name: keyof Target & string,
  onAssigned: () => void,
): () => void {
  const ownProperty = Object.getOwnPropertyDescriptor(target, name);
  const inherited = findInheritedProperty(target, name);
  if (ownProperty?.configurable === false || !inherited?.get || !inherited.set) return () => undefined;
  const { get, set } = inherited;
  Object.defineProperty(target, name, {
    configurable: true,
    enumerable: inherited.enumerable ?? true,
    get: () => get.call(target),
    set(value: unknown) {
      set.call(target, value);
      onAssigned();
    },
  });
  return () => {
    if (ownProperty) Object.defineProperty(target, name, ownProperty);
    else Reflect.deleteProperty(target, name);
  };
}

function findInheritedProperty(target: object, name: string): PropertyDescriptor | undefined {
  for (let owner = Object.getPrototypeOf(target); owner; owner = Object.getPrototypeOf(owner)) {
    const property = Object.getOwnPropertyDescriptor(owner, name);
    if (property) return property;
  }
  return undefined;
}
