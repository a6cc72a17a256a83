/** The word alone, and not in a file's name. */
const word = (text: string) => new RegExp(`(?<![\\w./\\\\-])${text}(?![\\w/\\\\-]|\\.\\w)`, 'g')

const APART_FIRST =
  'only some people may send to the main line. Choose “Try something apart…” behind the project’s name, and send that'
const IN_TWO = '$1 is in two versions: choose one first'

/** What stands in Velloran's own sentences for terminals and logs. Here saves are sent, and the vault is called the cloud. */
const PLAINLY: [RegExp, string][] = [
  [/^(pushing|switching to|returning to) [^:]+: /, ''],
  [/^overlaps a folder that is already a project$/, 'that folder lies in a project, or holds one'],
  [/^your badge on this (?:project's )?team does not open its board\b.*$/, "you can't read what this team says"],
  [/^\w+ needs write on (.+), and you are a reader(?: who manages it)?\b/, 'you can read $1, and send nothing to it'],
  [/^\w+ needs write on (.+), and this sign-in is not on it: [^.]+/, 'you are not on $1, or the cloud has it no more'],
  [/^main is protected on this project\b.*$/s, APART_FIRST],
  [
    /^(?:nothing to save: )?(.+) is (?:in the way, and no save takes it|held out) \(another version is swapped in here.*$/s,
    IN_TWO,
  ],
  [/^Can't save yet: this folder is on .*$/s, 'the folder is on an earlier save: go to the newest first'],
  [/\bsettle it: quarn resolve .*$/s, 'choose one of its versions first'],
  [/^could not confirm that the vault holds .*$/s, 'the cloud does not answer: try again later'],
  [/^this copy's view leaves out (.+), which no save holds .*$/s, '$1 is in no save: switch its folder on, and save'],
  [/^(.+) (?:is|are) outside what this copy keeps: take .*$/s, 'switch the folder of $1 on first'],
  [/^saved versions here have not been sent up .*$/s, 'some saves are not sent yet: send them first'],
  [/ \([^()]*\b(?:ended with|quarn) [^)]*\)/g, ''],
  [/ \(or push with --wait\), then offload\b/, ''],
  // There, Save asks whether all of that is to go.
  [/\bsave again saying yes\b/, 'save it yourself'],
  [/\b(close (?:it|them)) and sync again\b/, '$1, and try again'],
  [/ \((E|UND_ERR_)[A-Z_]+\)/g, ''],
  [/\bE[A-Z]+: ([^,]+), \w+/g, '$1'],
  [/\bno space left on (?:device|this disk)\b/g, 'the disk is full: make room there'],
  [/\b([Tt])he vault\b/g, '$1he cloud'],
  [/\bin superposition\b/g, 'in two versions'],
  [/\bthis machine\b/g, 'this computer'],
  [/\bbranch\b/g, 'line'],
  [/\bversion('s name| called| be called)\b/g, 'line$1'],
  // The window has no way to throw unsaved work away.
  [/ Or force [^.]*\.|, (?:or|then) force\b[^.]*/g, ''],
  // Nor one to publish a history that the cloud has deleted.
  [/\bPublish it again to share it\b/g, 'For a while, its owner can bring it back'],
  [/\buninstall your local copy\b/g, 'remove the copy on this computer'],
  [/\bkelm stopped before it answered\b/, 'that stopped before it was done'],
  [/\btake this push\b/g, 'take anything'],
  [/\bthis push was asked with\b/g, 'that was to send this'],
  // The window's Velloran goes on trying.
  [/\bgo up with the next push (once the network is back)\b/, 'are sent $1, while Velloran runs'],
  [/\b(?:the )?push failed\b/g, 'sending failed'],
  [word('push'), 'send'],
  [word('Push'), 'Send'],
  [word('pushed'), 'sent'],
]

/** What a sentence of Velloran's own looks like at the beginning of a line. */
export function sentence(words: string): string {
  const plain = PLAINLY.reduce((text, [said, instead]) => text.replace(said, instead), words)
  const [first = '', ...more] = plain.split(/(?=[:;] )|(?<=\.)(?= [A-Z`])/)
  const text = [first, ...more.filter(clause => !clause.includes('`quarn '))].join('').trim()
  // A file keeps its name.
  const told = /^\S*[./\\]\S/.test(text) ? text : text.charAt(0).toUpperCase() + text.slice(1)
  return /[.!?…)]$/.test(told) ? told : `${told}.`
}
