// Runs first in every command, in whichever Node is installed. So it uses only syntax that was known ten years ago.
const { engines } = require('../package.json');

const [major, minor] = process.versions.node.split('.').map(Number);
const isAccepted = engines.node.split(' || ').some((range) => {
  const [, sign, first, least] = /^(\^|>=)(\d+)\.?(\d*)$/.exec(range);
  return major === Number(first) ? minor >= Number(least) : sign === '>=' && major > Number(first);
});
if (!isAccepted) {
  const accepted = engines.node.replace(/\^|>=/g, '').replace(/ \|\| /g, '+, ');
  console.error(
    `Quillbay needs Node ${accepted}+, and this is ${process.versions.node}: get one from https://nodejs.org`,
  );
  process.exit(1);
}
