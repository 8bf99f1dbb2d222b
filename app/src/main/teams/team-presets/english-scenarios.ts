/** The scenarios in English. */
import { author, role, type TeamPreset } from './preset'

/**
 * The four scenarios that make a document take their last role from here; the video team has its
 * own, with four checks that cost no tokens. `fundamental` lands between "A fundamental problem
 * is" and a colon, so it has to be a noun phrase with a small first letter and no full stop: 'a
 * missing chapter, or reasoning that does not hold' gives "A fundamental problem is a missing
 * chapter, or reasoning that does not hold: report it". `key` is what `buildTeamInput` looks up in
 * `roleAgentMap`, and `role` sets `contract` to false, so a team can do without this member.
 */
const reviewer = (key: string, fundamental: string) =>
  role(
    key,
    'Acceptance',
    "Holds the result against the rules and the user's goal, and tells fundamental problems from minor ones",
    `Compare the result item by item with the locked contract and the user's goal, and conclude whether it passes. A fundamental problem is ${fundamental}: report it straight to the group for the user to decide, without another review by the project manager. Minor problems are those of format, wording and polish: write them up in a report to the group, which the project manager reviews and sums up for the user.`,
  )

/**
 * Research and general share this one object, so a change here reaches both, and a variant for one
 * of them needs a role of its own. The instructions speak of the chapters of a locked outline, so
 * they fit only a scenario whose contract has `OUTLINE`. Engineering has its own writer, `scheme`,
 * whose text includes figures and tables, and the bid team divides the writing between `tech` and
 * `commercial`. As `role` makes it, it doesn't count as author of the contract: left without an
 * agent, it is dropped from the team and raises no error.
 */
const WRITER = role(
  'writer',
  'Writer',
  'Writes the text by the locked outline',
  "Write the full text strictly along the chapters of the locked outline and in their order, on the basis of the user's material. Add or leave out no chapter, and invent no facts or figures.",
)

/**
 * First line of the contract in the four scenarios that make a document. The video team writes its
 * own, since a film is settled by duration and aspect ratio where a document has length and
 * format. The lines of a contract schema share one form: a heading in square brackets, then the
 * fields to fill in, parted by slashes. Here that is one heading with five fields. All of it is
 * plain text within a string, so nothing but this habit keeps a new line in step with the others.
 */
const META = '[Overview] project name / purpose / readers / length / format'
/**
 * Goes right after `META` in the same four scenarios; the video team has a storyboard in its
 * place. The other roles work by the chapters fixed here: `WRITER` may add or leave out none, and
 * the engineering layout puts each chart in its chapter. The extra lines for charts (engineering)
 * and for scoring (bid) both have a chapter field that points back to this one. The level of each
 * chapter matters at acceptance: two levels of headings where three were asked for is one of the
 * engineering team's examples of a fundamental problem.
 */
const OUTLINE = '[Outline] chapter number / title / level / main points / length'
/**
 * An array, spread at the end of all five schemas, so that every contract closes with the same
 * three lines: video, engineering and bid come to 3 + 3 = 6 lines, research and general to 2 + 3 =
 * 5. Without the three dots a schema would hold an array among its strings. The order of work ties
 * in with the manager's rules: its field for what a step depends on is what the manager expresses
 * in `dependsOn`, where layout waits for every writer and the review waits for layout. The
 * criteria give the accepting role something definite to check against.
 */
const WORKING = [
  '[Division of work] agent / what it covers / files to deliver (only results that the user has asked for)',
  '[Order of work (locked)] step / who carries it out / what it depends on / whether it can run in parallel',
  '[Acceptance criteria] what is checked / what passes / how it is checked',
]

/**
 * Keep the general scenario last, since `defaultContractFileName` takes the last entry. Each
 * scenario has exactly one `author`, placed first, and `buildTeamInput` refuses a team without an
 * agent for it. Some texts must change together: the contract file name stands in
 * `contractFileName` and again in the author's duty and tasks, and the engineering memory refers
 * to the role `scheme` by its name, "Plan writer". In the video scenario the keys of
 * `effectPresets` (`introFx`, `pip`, `transition`) are those of the roles that make these effects.
 * Roles that get an agent become members in the order given here.
 */
export const ENGLISH_PRESETS: readonly TeamPreset[] = [
  {
    key: 'video',
    name: 'Video team',
    icon: '🎬',
    description: 'Promotional videos: opening, picture-in-picture, transitions, subtitles, sound, acceptance',
    contractFileName: 'Script-locked.txt',
    contractSchema: [
      '[Overview] subject / audience / duration / aspect ratio / style',
      '[Storyboard] shot number / time code / picture / material / subtitle',
      '[Effects and narration] opening effect / picture-in-picture layout / transitions / sound cues / narration line by line',
      ...WORKING,
    ],
    effectPresets: {
      introFx: [
        'Gathering particles',
        'Light sweep',
        'Text impact',
        'Camera push-in',
        'Glitch',
        'Spreading ink',
        'Countdown',
      ],
      pip: [
        'Small window, bottom right',
        'Small window, bottom left',
        'Side by side',
        'Top and bottom',
        'Centred on a blurred background',
        'Round portrait window',
      ],
      transition: ['Fade', 'Dissolve', 'Slide', 'Push', 'Zoom', 'Wipe', 'Iris', 'White flash'],
    },
    roles: [
      author(
        'copywriter',
        'Copywriter',
        'Writes the whole script from the request and the first plan, as the locked contract "Script-locked.txt"',
        'Write "Script-locked.txt" with the overview, the effects, the storyboard, the narration line by line, the division and order of work, and the acceptance criteria. The narration must fit the length of each shot.',
      ),
      role(
        'synthesizer',
        'Composer',
        'Composes the final mp4 strictly by the storyboard and narration of the contract',
        "Arrange the pictures along the storyboard's timeline, generate the voice-over and mix it in, place the clips of the other members, and render the final mp4. Change no narration, and add or drop no shot.",
      ),
      role(
        'introFx',
        'Opening effects',
        'Makes an eye-catching opening',
        'Make the opening clip with the effect and settings that the contract names, in its duration and aspect ratio, and deliver a video file that can be joined as it is.',
      ),
      role(
        'pip',
        'Picture-in-picture',
        "Composes picture-in-picture clips by the contract's layout",
        'Compose the main picture, the background and the subtitles in the layout that the contract names, and note the shot number of each clip.',
      ),
      role(
        'transition',
        'Transitions',
        'Puts transitions between the scenes',
        'Make the transitions between the scenes in the kinds and lengths that the contract names. Total duration and sync stay as they are.',
      ),
      role(
        'subtitle',
        'Subtitles',
        "Adds subtitles in the contract's style and at its time codes",
        'Add the subtitles line by line at their time codes and in the style of the contract. Use a typeface that has every character, and make sure that none is garbled, missing or outside the frame.',
      ),
      role(
        'sfx',
        'Sound',
        'Adds sound effects on cue and mixes in the background music',
        'Add sound effects in time with the beat at the cues of the contract and mix in the background music, never louder than the narration.',
      ),
      role(
        'verifier',
        'Acceptance',
        'Holds the film against the locked script, and tells fundamental problems from minor ones',
        'First make the four checks that cost no tokens (the file plays, duration, aspect ratio, sound track). Then compare the film with the contract line by line, check the speed of speech, and conclude whether it passes. A fundamental problem is a film that departs from the locked script, lacks shots or passages, or speaks too fast: report it straight to the group for the user to decide. Minor problems are those of format and look: write them up in a report to the group, which the project manager sums up.',
      ),
    ],
    defaultMemory: [],
  },
  {
    key: 'engineering',
    name: 'Engineering team',
    icon: '🏗️',
    description: 'Construction and technical plans: outline, chapters, charts, layout, review',
    contractFileName: 'Outline-locked.txt',
    contractSchema: [META, OUTLINE, '[Charts] name / kind / chapter / who draws it', ...WORKING],
    effectPresets: {},
    roles: [
      author(
        'outline',
        'Outline',
        'Drafts the outline from the tender documents and the request, as the locked contract "Outline-locked.txt"',
        'Read the tender documents and the request in full, and write "Outline-locked.txt" with the chapters and their levels, the division of work, the list of charts, the order of work and the acceptance criteria.',
      ),
      role(
        'scheme',
        'Plan writer',
        'Writes the chapters by the locked outline',
        "Write the text chapter by chapter, strictly by the locked outline, with its figures and tables, on the basis of the user's material. Add or leave out no chapter, and invent no data.",
      ),
      role(
        'network',
        'Network diagram',
        'Draws the time-scaled network diagram from the schedule',
        'Draw the time-scaled network diagram from the activities, their durations and dependencies, mark the critical path, and deliver a PNG or PDF that can go into the document as it is.',
      ),
      role(
        'gantt',
        'Schedule',
        "Draws the project's Gantt chart",
        'Draw the Gantt chart from the total duration and the start and end of each activity, mark the milestones, and deliver a PNG or PDF that can go into the document as it is.',
      ),
      role(
        'org',
        'Organisation chart',
        'Draws the organisation chart of the site',
        "Draw the organisation chart from the project's levels of management and posts, and deliver a PNG or PDF that can go into the document as it is.",
      ),
      role(
        'layout',
        'Layout',
        "Layout engineer: joins the earlier members' results into the final docx as they are",
        'Read the finished contents, text, charts and cover of the earlier members and join them as they are into the final docx in A3 or A4: the cover first, the table of contents before the text, each chart in its chapter. Never write contents, text or charts anew.',
      ),
      reviewer(
        'reviewer',
        'an explicit goal of the user that is not met (a table of contents was asked for and there is none, or three levels of headings were and there are two)',
      ),
    ],
    defaultMemory: [
      'The text is written and worked out by the "Plan writer", which is bound to the local knowledge base: it quotes the knowledge base first and invents nothing.',
      'In chapters on methods, every main point of the work gets one or more pictures that match its meaning, through the picture insertion system.',
      'Chapters on quality, safety, the environment and emergencies get more pictures of high similarity, through the picture insertion system.',
    ],
  },
  {
    key: 'bid',
    name: 'Bid team',
    icon: '📑',
    description: 'Technical and commercial bids: outline, both parts, scoring, layout, acceptance',
    contractFileName: 'Bid-outline-locked.txt',
    contractSchema: [META, OUTLINE, '[Scoring] criterion / points / chapter / how it is answered', ...WORKING],
    effectPresets: {},
    roles: [
      author(
        'outline',
        'Bid outline',
        'Drafts the outline from the tender documents and their scoring, as the locked contract "Bid-outline-locked.txt"',
        'Read the tender documents and their scoring in full, and write "Bid-outline-locked.txt" with the chapters and their levels, the chapter for each criterion, the division and order of work, and the acceptance criteria.',
      ),
      role(
        'tech',
        'Technical bid',
        'Writes the technical bid by the locked outline',
        'Write the technical bid strictly by the locked outline, and answer each technical requirement and criterion of the tender documents. Add or leave out no chapter, and invent no references or figures.',
      ),
      role(
        'commercial',
        'Commercial bid',
        'Writes the commercial bid',
        'Write the letter of tender, the power of attorney, the table of commercial deviations and the notes on the price in the form that the tender documents ask for. Leave open what the material does not say, and mark it. Invent nothing.',
      ),
      role(
        'eval',
        'Scoring',
        'Studies the scoring and advises on strategy',
        'Study the scoring, find where points are won and lost, score the present bid as the committee would, and advise on strategy.',
      ),
      role(
        'layout',
        'Layout',
        'Lays the bid out as a docx by the rules',
        "Join the earlier members' results as they are and lay them out as a docx by the rules of the tender documents, with page numbers and headers. Rewrite nothing.",
      ),
      reviewer('reviewer', 'something missing, or a departure from the locked outline'),
    ],
    defaultMemory: [],
  },
  {
    key: 'research',
    name: 'Research team',
    icon: '🔬',
    description: 'Proposals, reports and papers: outline, literature and data, writing, proofs, acceptance',
    contractFileName: 'Research-outline-locked.txt',
    contractSchema: [META, OUTLINE, ...WORKING],
    effectPresets: {},
    roles: [
      author(
        'outline',
        'Outline',
        'Drafts the outline from the requirements of the project, as the locked contract "Research-outline-locked.txt"',
        'From the requirements of the project and the user\'s material, write "Research-outline-locked.txt" with the chapters and their levels, the division and order of work, and the acceptance criteria.',
      ),
      role(
        'literature',
        'Literature',
        'Collects sources and writes the literature review',
        'Collect and search for sources along the locked outline and write the literature review. Give the true source of every quotation, and say so where none can be found.',
      ),
      role(
        'data',
        'Data analysis',
        'Analyses data and makes the charts of the report',
        'Query and analyse the data by the locked outline, state sources and methods, and deliver the charts and findings that the report needs.',
      ),
      WRITER,
      role(
        'proof',
        'Proofreader',
        'Checks logic, format and citations',
        'Read the whole text, check that logic, format and citations are consistent and follow the rules, correct mistakes, and list what was changed.',
      ),
      reviewer('reviewer', 'a missing chapter, or reasoning that does not hold'),
    ],
    defaultMemory: [],
  },
  {
    key: 'general',
    name: 'General team',
    icon: '🧩',
    description: 'Any plan: outline, writing, proofs, acceptance (add roles as you like)',
    contractFileName: 'Plan-locked.txt',
    contractSchema: [META, OUTLINE, ...WORKING],
    effectPresets: {},
    roles: [
      author(
        'analyst',
        'Outline and analysis',
        'Analyses the request and drafts the outline of the plan, as the locked contract "Plan-locked.txt"',
        'Analyse the user\'s request and material, and write "Plan-locked.txt" with the chapters and their levels, the division and order of work, and the acceptance criteria.',
      ),
      WRITER,
      role(
        'proof',
        'Proofreader',
        'Checks logic and format, and the text against the outline',
        'Read the whole text, check logic and format, compare it with the locked outline, correct mistakes, and list what was changed.',
      ),
      reviewer('verifier', 'an explicit goal of the user that is not met'),
    ],
    defaultMemory: [],
  },
]
