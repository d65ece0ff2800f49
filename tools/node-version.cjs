// Runs first in every command, in whichever Node is installed. So it uses only syntax that was known ten years ago.
const { engines } = require('../package.json');

const [major, minor] = process.versions.node.split('.').map(Number);
const isAccepted = engines.node.split(' || ').some((range) => {
  const [, operator, minMajor, minMinor] = /^(\^|>=)(\d+)\.?(\d*)$/.exec(range);
  return major === Number(minMajor) ? minor >= Number(minMinor) : operator === '>=' && major > Number(minMajor);
});
if (!isAccepted) {
  const accepted = engines.node.replace(/\^|>=/g, '').replace(/ \|\| /g, '+, ');
  console.error(
    `Quillbay needs Node ${accepted}+, and this is ${process.versions.node}: get one from https://nodejs.org`,
  );
  process.exit(1);
}
