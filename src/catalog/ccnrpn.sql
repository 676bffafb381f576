-- The synthesizer parameters that ship with the editor. All makers and products are invented.

PRAGMA user_version = 1;
CREATE TABLE metadata(key TEXT PRIMARY KEY, value TEXT NOT NULL);
INSERT INTO metadata VALUES ('schema_version', '1');

CREATE TABLE manufacturers(id INTEGER PRIMARY KEY, name TEXT NOT NULL);
INSERT INTO manufacturers VALUES
    (1, 'Brennick Instruments'), (2, 'Tolvane'), (3, 'Ostermoor Electronics'), (4, 'Quillfeather'),
    (5, 'Hollowmere & Daughters Electroacoustic Workshop'), (6, 'Kvistdal Lyd');

CREATE TABLE products(
    id INTEGER PRIMARY KEY, -- pipes and presets refer to it: it never changes
    manufacturer_id INTEGER NOT NULL REFERENCES manufacturers,
    name TEXT NOT NULL
);
INSERT INTO products VALUES
    (1, 1, 'Lantern 6'), (2, 1, 'Pocket Lantern'), (3, 2, 'Marrow'), (4, 3, 'Drumlin'),
    (5, 4, 'Understorey'), (6, 5, 'Cathedral Resonance Workstation Mark II'), (7, 6, 'Bølge');

-- Other names of a product, or "manufacturer/product".
CREATE TABLE product_aliases(
    product_id INTEGER NOT NULL REFERENCES products,
    alias TEXT NOT NULL
);
INSERT INTO product_aliases VALUES
    (1, 'Lantern Six'), (1, 'Brennick & Daughters/Lantern'), (3, 'Marrow FM'), (4, 'OE-12'),
    (6, 'CRW-2'), (7, 'Bolge');

-- Names for values, in the units of the bindings that use them. A "point" is one value, "discrete"
-- a range that means one thing, "continuous" a range whose values differ.
CREATE TABLE enums(
    id INTEGER PRIMARY KEY,
    name TEXT UNIQUE NOT NULL,
    parse_status TEXT NOT NULL DEFAULT 'valid'
);
CREATE TABLE enum_values(
    enum_id INTEGER NOT NULL REFERENCES enums,
    value_min INTEGER NOT NULL,
    value_max INTEGER NOT NULL,
    kind TEXT NOT NULL,
    label TEXT NOT NULL
);
INSERT INTO enums(id, name) VALUES (1, 'switch'), (2, 'wave'), (3, 'pan'), (4, 'algorithm'), (5, 'time');
INSERT INTO enum_values VALUES
    (1, 0, 63, 'discrete', 'Off'), (1, 64, 127, 'discrete', 'On'),
    (2, 0, 31, 'discrete', 'Triangle'), (2, 32, 63, 'discrete', 'Saw'),
    (2, 64, 95, 'discrete', 'Pulse'), (2, 96, 127, 'discrete', 'Noise'),
    (3, 0, 63, 'continuous', 'Left'), (3, 64, 64, 'point', 'Centre'),
    (3, 65, 127, 'continuous', 'Right'),
    (4, 0, 0, 'point', 'Stack'), (4, 1, 1, 'point', 'Two Pairs'), (4, 2, 2, 'point', 'Fan'),
    (4, 3, 3, 'point', 'Ring'),
    (5, 0, 0, 'point', 'Off'), (5, 1, 16382, 'continuous', 'Time'), (5, 16383, 16383, 'point', 'Hold');

CREATE TABLE parameters(
    id INTEGER PRIMARY KEY,
    product_id INTEGER NOT NULL REFERENCES products,
    section TEXT NOT NULL,
    parameter_name TEXT NOT NULL,
    UNIQUE(product_id, section, parameter_name)
);
CREATE TABLE bindings(
    id INTEGER PRIMARY KEY,
    parameter_id INTEGER NOT NULL REFERENCES parameters,
    type TEXT NOT NULL,       -- CC, NRPN, RPN
    msb INTEGER,              -- of a CC: the controllers
    lsb INTEGER,
    resolution TEXT NOT NULL, -- 7_msb, 7_lsb, 14
    min_value INTEGER NOT NULL,
    max_value INTEGER NOT NULL,
    default_value INTEGER,
    enum_id INTEGER REFERENCES enums,
    channel INTEGER,          -- 1-16; the user's when there is none
    update_on TEXT NOT NULL DEFAULT 'any', -- or msb, lsb: the half that makes the synth listen
    always_emit_select INTEGER NOT NULL DEFAULT 0,
    always_emit_both_values INTEGER NOT NULL DEFAULT 0,
    always_emit_end INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE search_index(
    binding_id INTEGER PRIMARY KEY REFERENCES bindings,
    text TEXT NOT NULL
);

-- One row for each binding. Bindings of the same product, section and name are one parameter.
CREATE TEMP TABLE list(
    product, section, name, type, msb, lsb, resolution, low, high, initial, value_names, search
);
INSERT INTO list VALUES
    (1, 'Oscillators', 'Wave',          'CC',   20, NULL, '7_msb', 0, 127,   32,   'wave',   'waveform shape'),
    (1, 'Oscillators', 'Pulse Width',   'CC',   21, NULL, '7_msb', 0, 127,   64,   NULL,     'pw duty'),
    (1, 'Oscillators', 'Detune',        'CC',   22, 54,   '14',    0, 16383, 8192, NULL,     'tune pitch fine'),
    (1, 'Oscillators', 'Detune',        'NRPN', 1,  2,    '14',    0, 16383, 8192, NULL,     'tune pitch fine'),
    (1, 'Oscillators', 'Bend Range',    'RPN',  0,  0,    '7_msb', 0, 24,    2,    NULL,     'pitch wheel'),
    (1, 'Oscillators', 'Bend Range',    'CC',   23, NULL, '7_msb', 0, 24,    2,    NULL,     'pitch wheel'),
    (1, 'Filter',      'Cutoff',        'CC',   74, NULL, '7_msb', 0, 127,   127,  NULL,     'frequency brightness'),
    (1, 'Filter',      'Cutoff',        'NRPN', 1,  16,   '7_msb', 0, 127,   127,  NULL,     'frequency coarse'),
    (1, 'Filter',      'Cutoff',        'NRPN', 1,  17,   '14',    0, 16383, NULL, NULL,     'frequency fine'),
    (1, 'Filter',      'Resonance',     'CC',   71, NULL, '7_msb', 0, 127,   0,    NULL,     'q emphasis'),
    (1, 'Filter',      'Keyboard Track','CC',   75, NULL, '7_msb', 0, 127,   0,    'switch', 'follow'),
    (1, 'Amplifier',   'Attack',        'CC',   73, NULL, '7_msb', 0, 127,   0,    NULL,     'envelope adsr'),
    (1, 'Amplifier',   'Release',       'CC',   72, NULL, '7_msb', 0, 127,   20,   NULL,     'envelope adsr'),
    (1, 'Amplifier',   'Pan',           'CC',   10, NULL, '7_msb', 0, 127,   64,   'pan',    'balance stereo'),
    (1, 'Modulation',  'LFO Rate',      'CC',   76, NULL, '7_msb', 0, 127,   40,   NULL,     'speed vibrato'),
    (1, 'Modulation',  'LFO Rate',      'NRPN', 2,  1,    '14',    0, 16383, 5120, NULL,     'speed vibrato'),
    (1, 'Modulation',  'LFO Wave',      'CC',   77, NULL, '7_msb', 0, 127,   0,    'wave',   'shape'),

    (2, 'Voice',       'Wave',          'CC',   20, NULL, '7_msb', 0, 127,   32,   'wave',   'waveform shape'),
    (2, 'Voice',       'Cutoff',        'CC',   74, NULL, '7_msb', 0, 127,   127,  NULL,     'frequency brightness'),
    (2, 'Voice',       'Glide',         'CC',   5,  NULL, '7_msb', 0, 127,   0,    NULL,     'portamento'),
    (2, 'Voice',       'Fine Tune',     'CC',   NULL, 42, '7_lsb', 0, 127,   64,   NULL,     'pitch'),

    (3, 'Voice',       'Algorithm',     'NRPN', 0,  1,    '7_lsb', 0, 3,     0,    'algorithm', 'routing'),
    (3, 'Voice',       'Feedback',      'NRPN', 0,  2,    '7_lsb', 0, 99,    0,    NULL,     NULL),
    (3, 'Operator 1',  'Ratio',         'NRPN', 1,  1,    '14',    0, 3199,  100,  NULL,     'frequency multiplier'),
    (3, 'Operator 1',  'Level',         'NRPN', 1,  2,    '7_lsb', 0, 99,    99,   NULL,     'output volume'),
    (3, 'Operator 2',  'Ratio',         'NRPN', 2,  1,    '14',    0, 3199,  100,  NULL,     'frequency multiplier'),
    (3, 'Operator 2',  'Level',         'NRPN', 2,  2,    '7_lsb', 0, 99,    0,    NULL,     'output volume'),

    (4, 'Bass Drum',   'Tune',          'CC',   14, NULL, '7_msb', 0, 127,   64,   NULL,     'kick pitch'),
    (4, 'Bass Drum',   'Decay',         'CC',   15, NULL, '7_msb', 0, 127,   80,   NULL,     'kick length'),
    (4, 'Snare',       'Snap',          'CC',   16, NULL, '7_msb', 0, 127,   50,   NULL,     'noise'),
    (4, 'Snare',       'Mute',          'CC',   17, NULL, '7_msb', 0, 127,   0,    'switch', NULL),

    (5, '',            'Delay Time',    'CC',   12, 44,   '14',    0, 16383, 4096, 'time',   'echo'),
    (5, '',            'Feedback',      'CC',   13, 45,   '14',    0, 16383, 8192, NULL,     'echo repeats'),
    (5, '',            'Freeze',        'CC',   80, NULL, '7_msb', 0, 127,   0,    'switch', 'hold infinite'),
    (5, '',            'Mix',           'CC',   91, NULL, '7_msb', 0, 127,   64,   NULL,     'dry wet'),

    (6, 'Exciter and Resonator Coupling', 'Resonator Bank Damping of the Upper Partials',
                                       'CC',   18, 50,   '14',    0, 16383, 8192, NULL,     'decay overtones'),
    (6, 'Exciter and Resonator Coupling', 'Resonator Bank Damping of the Upper Partials',
                                       'NRPN', 12, 96,   '14',    0, 16383, 8192, NULL,     'decay overtones'),
    (6, 'Exciter and Resonator Coupling', 'Bow Pressure', 'CC', 2, NULL, '7_msb', 0, 127, 64, NULL, 'breath'),
    (6, 'Room',        'Reverberation', 'NRPN', 20, 1,    '7_msb', 0, 127,   40,   NULL,     'reverb hall'),
    (6, 'Room',        'Reverberation Time','NRPN',20,2,  '14',    0, 16383, 4096, 'time',   'reverb decay'),

    (7, 'Bølger',      'Bølgeform',     'CC',   20, NULL, '7_msb', 0, 127,   0,    'wave',   'waveform'),
    (7, 'Bølger',      'Støy',          'CC',   21, NULL, '7_msb', 0, 127,   0,    NULL,     'noise'),
    (7, 'Filter',      'Åpning',        'CC',   74, NULL, '7_msb', 0, 127,   127,  NULL,     'cutoff frequency');

INSERT INTO parameters(product_id, section, parameter_name)
    SELECT DISTINCT product, section, name FROM list ORDER BY rowid;
INSERT INTO bindings(id, parameter_id, type, msb, lsb, resolution, min_value, max_value,
                     default_value, enum_id)
    SELECT list.rowid, p.id, type, msb, lsb, resolution, low, high, initial, e.id
    FROM list
    JOIN parameters p ON p.product_id = product AND p.section = list.section
        AND p.parameter_name = list.name
    LEFT JOIN enums e ON e.name = value_names;
INSERT INTO search_index SELECT rowid, search FROM list WHERE search IS NOT NULL;

-- Marrow forgets the selected parameter, and takes a value over with its lower half.
UPDATE bindings SET update_on = 'lsb', always_emit_select = 1, always_emit_both_values = 1,
                    always_emit_end = 1
    WHERE parameter_id IN (SELECT id FROM parameters WHERE product_id = 3);
-- Drumlin listens to one channel only.
UPDATE bindings SET channel = 10
    WHERE parameter_id IN (SELECT id FROM parameters WHERE product_id = 4);

CREATE VIEW parameter_picker AS
    SELECT b.id, b.parameter_id, p.product_id, m.name AS manufacturer_name,
           d.name AS product_name, p.section, p.parameter_name, b.type, b.msb, b.lsb, b.resolution,
           b.min_value, b.max_value, b.default_value, b.channel, b.update_on, b.always_emit_select,
           b.always_emit_both_values, b.always_emit_end,
           NULL AS parameter_description, NULL AS parameter_notes, NULL AS orientation,
           NULL AS usage_raw, NULL AS usage_status, NULL AS source_path, NULL AS source_line
    FROM bindings b
    JOIN parameters p ON p.id = b.parameter_id
    JOIN products d ON d.id = p.product_id
    JOIN manufacturers m ON m.id = d.manufacturer_id;
