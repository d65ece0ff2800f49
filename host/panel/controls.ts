/** The choices of a selection list. The choice with the value "" stands for the default. */
export type Choices = readonly (readonly [value: string, text: string])[];

export function createButton(document: Document, text: string, onPress: () => void): HTMLButtonElement {
  const button = document.createElement('button');
  button.type = 'button';
  button.textContent = text;
  button.addEventListener('click', onPress);
  return button;
}

/** Creates a label that contains a selection list. `input` is the list itself. */
export function createSelect(document: Document, text: string, choices: Choices, onChange: (value: string) => void) {
  const label = document.createElement('label');
  const input = document.createElement('select');
  input.append(...choices.map(([value, choiceText]) => new Option(choiceText, value)));
  input.addEventListener('change', () => onChange(input.value));
  label.append(text, input);
  return { label, input };
}

/** Creates a label that contains a checkbox. `input` is the checkbox itself. */
export function createCheckbox(document: Document, text: string, onChange: (isChecked: boolean) => void) {
  const label = document.createElement('label');
  const input = document.createElement('input');
  input.type = 'checkbox';
  input.addEventListener('change', () => onChange(input.checked));
  label.append(input, ` ${text}`);
  return { label, input };
}
